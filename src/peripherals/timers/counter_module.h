// A counter of the kit's timers: it counts down from a load value and interrupts, once or repeatedly.
#pragma once

#include <cstdint>

#include "components/component_type.h"
#include "framework/ports.h"

/// A part of a timer, which provides the registers. It doesn't count tick by tick: the value is computed from
/// the time that is left.
class CounterModule final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  // The control word.
  static constexpr uint32_t kOneShot = 1 << 0;
  static constexpr uint32_t k32Bits = 1 << 1;  // otherwise 16
  static constexpr uint32_t kPrescale = 3 << 2;
  static constexpr uint32_t kInterruptEnable = 1 << 5;
  static constexpr uint32_t kPeriodic = 1 << 6;  // otherwise free-running
  static constexpr uint32_t kEnable = 1 << 7;

  uint32_t control() const { return control_; }
  /// Always starts again from the load value, even if nothing has changed.
  void writeControl(uint32_t value);
  /// Changes single bits without affecting the count. Call `restart` to start again from the load value.
  void setControl(uint32_t bits, bool on) { control_ = on ? control_ | bits : control_ & ~bits; }
  uint32_t load() const { return load_; }
  void setLoad(uint32_t value);
  /// Changes the load value without restarting: it takes effect at the next reload.
  void setBackgroundLoad(uint32_t value) { load_ = value; }
  void restart();
  uint32_t value();
  bool rawInterrupt() const { return rawInterrupt_; }
  bool maskedInterrupt() const { return rawInterrupt_ && control_ & kInterruptEnable; }
  void clearInterrupt();

 private:
  void onReset(int level) override;
  uint32_t expired();
  uint32_t ticksForTimer(uint64_t ticks);
  uint32_t prescaleShift() const;

  kt::Signal intr_out;
  kt::TimerControl timer;

  uint32_t control_ = kInterruptEnable;
  uint32_t load_ = 0;
  bool rawInterrupt_ = false;
  uint64_t pendingTicks_ = kIdle;  // in addition to those that the clock timer counts now
  static constexpr uint64_t kIdle = 0xFFFFFFFF;
};
