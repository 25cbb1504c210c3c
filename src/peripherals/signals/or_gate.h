// Combines sixteen signals into one, which is asserted while any of them is.
#pragma once

#include <array>

#include "components/component_type.h"
#include "framework/ports.h"

class OrGate final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void setInput(uint32_t index, kt::Signal::State state);

  kt::Signal output;
  std::array<kt::Signal, 16> input;
  uint32_t asserted_ = 0;  // a bit for each input
};
