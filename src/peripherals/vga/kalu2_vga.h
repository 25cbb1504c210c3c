// Connects the bus to the board's window: the picture's memory, the LEDs and switches. It also has the
// register that identifies the board.
#pragma once

#include <cstdint>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

class KALU2_VGA final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  uint32_t readLeds() { return LEDS.getValue(); }
  void writeLeds(uint32_t value) { LEDS.setValue(value); }
  uint32_t readSwitches() { return DIP_switches.getValue(); }
  uint32_t boardId() const { return 0x41040000 | variant_ << 20 | applicationNote_ << 4 | revision_; }

  uint32_t applicationNote_ = 0;
  uint32_t variant_ = 0;
  uint32_t revision_ = 0;

  tq::RegisterBank leds1{*this, {.reads = tq::kAnyAccess, .writes = tq::kAnyAtWords}};
  kt::ValueState LEDS;
  kt::ValueState DIP_switches;
};
