// Interrupts the processor if its software has been silent for too long, and then resets it.
#pragma once

#include <cstdint>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

/// Counts down from the load value. The first expiry raises the interrupt. If nobody clears it, the second
/// one raises the reset, or halts the simulation if the parameter `simhalt` is set.
class TALAX_Watchdog final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kLongest = 0xFFFFFFFF;

  void onReset(int level) override;
  void setResetInput(kt::Signal::State state);

  void reload();
  uint32_t expire();
  void updateInterrupt();
  void updateReset();

  void writeLoad(uint32_t value);
  uint32_t remaining() { return timer.remaining(); }
  uint32_t readControl() const { return resetEnable_ << 1 | interruptEnable_; }
  void writeControl(uint32_t value);
  void clearInterrupt(uint32_t);
  uint32_t maskedInterrupt() const { return interruptEnable_ & interrupt_; }
  void writeLock(uint32_t value);
  void writeTestControl(uint32_t value);
  void writeTestOutput(uint32_t value);

  template <void (TALAX_Watchdog::*write)(uint32_t)>
  void unlessLocked(uint32_t value) {
    if (!locked_) (this->*write)(value);
  }

  bool simhalt = false;

  kt::Signal irq_out;
  kt::Signal reset_out;
  kt::TimerControl timer;

  uint32_t load_ = kLongest;
  uint32_t interrupt_ = 0;
  uint32_t interruptEnable_ = 0;  // also enables the counter
  uint32_t resetPending_ = 0;
  uint32_t resetEnable_ = 0;
  uint32_t locked_ = 0;
  uint32_t testMode_ = 0;
};
