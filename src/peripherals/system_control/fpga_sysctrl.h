// The board's FPGA registers: user LEDs and buttons, free-running counters, control lines of the display.
#pragma once

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/timers/counter_module.h"

class FPGA_SysCtrl final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onBuilt() override;
  void onInit() override;
  void onReset(int level) override;
  void counterExpired(kt::Signal::State state);
  uint32_t tick();

  void writeLeds(uint32_t value);
  uint32_t readButtons() { return buttons_ = hasPanel_ ? FPGA_BUTTON.getValue() : 0; }
  void writeMisc(uint32_t value);

  /// A register of the cycle counter, brought up to date before it is read or written.
  template <uint32_t FPGA_SysCtrl::*member>
  uint32_t readCounter() {
    updateCycleCounter();
    return this->*member;
  }
  template <uint32_t FPGA_SysCtrl::*member>
  void writeCounter(uint32_t value) {
    updateCycleCounter();
    this->*member = value;
  }
  void writePrescale(uint32_t value);
  void updateCycleCounter();

  kt::ClockSignal clock;
  kt::Value FPGA_LED;
  kt::ValueState FPGA_BUTTON;
  kt::Signal LCD_CS, LCD_RESET;
  tq::RegisterBank device{*this, {.reads = tq::kAnyAccess, .writes = tq::kAnyAtWords}};
  CounterModule* ticker_ = nullptr;

  uint32_t leds_ = 0;
  uint32_t buttons_ = 0;
  bool hasPanel_ = false;  // another component provides the state of the buttons
  uint32_t seconds_ = 0;
  uint32_t hundredths_ = 0;
  uint32_t cycles_ = 0;
  uint32_t prescale_ = 0;
  uint32_t prescaleCounter_ = 0;
  uint32_t misc_ = 0;
  uint64_t lastTicks_ = 0;
  uint64_t consumedCycles_ = 0;
};
