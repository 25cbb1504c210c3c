// A memory of the board.
#pragma once

#include <cstdint>

#include "bus/ports.h"
#include "components/component_type.h"

class RAMDevice final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onInit() override;

  uint64_t size = 0;
  uint32_t fill1 = 0;
  uint32_t fill2 = 0;
  bool enable_atomic_ops = false;

  tq::Bus tqbus;
  tq::BusSlaveControl memory_;
};
