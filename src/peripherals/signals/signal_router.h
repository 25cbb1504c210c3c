// Connects the devices' interrupt lines to the numbers that software expects on this kind of platform.
#pragma once

#include <array>

#include "components/component_type.h"
#include "framework/ports.h"

/// Lines are forwarded, not combined: if several devices share a line, the last change wins.
class SignalRouter final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kLines = 128;
  struct Input;
  static const Input kInputs[];

  void forward(const Input& input, kt::Signal::State state);

  uint32_t platform_type;
  std::array<kt::Signal, kLines> IRQ0, IRQ1;  // of the first and the second processor
};
