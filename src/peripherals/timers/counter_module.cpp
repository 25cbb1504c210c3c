#include "peripherals/timers/counter_module.h"

#include <algorithm>

#include "time/clock_timer.h"

const kt::ComponentType& CounterModule::type() {
  using T = CounterModule;
  static const kt::ComponentType type{.name = "CounterModule",
                                      .description = "Internal component used by QT607 Timer module",
                                      .kind = "Other",
                                      .documentationFile = "src/peripherals/timers/counter_module.h",
                                      .properties = {{"hidden", "1"}},
                                      .ports = {{"intr_out", &T::intr_out},
                                                kt::ownPort<kt::ClockSignal>("clk_in"),
                                                {"timer_control", &T::timer},
                                                kt::ownPort<kt::TimerCallback>("timer_callback_handler")},
                                      .children = {{"timer", kt::ClockTimer::type()}},
                                      .wires = {{"clk_in", "timer.clk_in"},
                                                {"timer_control", "timer.timer_control"},
                                                {"timer.timer_callback", "timer_callback_handler"},
                                                {"timer_callback_handler", &T::expired}},
                                      .make = kt::make<T>};
  return type;
}

void CounterModule::onReset(int) {
  timer.cancel();
  control_ = kInterruptEnable;
  load_ = 0;
  pendingTicks_ = kIdle;
  clearInterrupt();
}

uint32_t CounterModule::prescaleShift() const {
  constexpr uint32_t shifts[] = {0, 4, 8, 8};
  return shifts[(control_ & kPrescale) >> 2];
}

void CounterModule::writeControl(uint32_t value) {
  control_ = value & (kOneShot | k32Bits | kPrescale | kInterruptEnable | kPeriodic | kEnable);
  restart();
}

void CounterModule::setLoad(uint32_t value) {
  load_ = value;
  restart();
}

void CounterModule::restart() {
  const uint64_t ticks = uint64_t{load_} << prescaleShift();
  if (control_ & kEnable) {
    timer.set(ticksForTimer(ticks));
  } else {
    timer.cancel();
    pendingTicks_ = ticks;
  }
}

/// Returns the number of ticks that the clock timer can count at once. The rest stays pending.
uint32_t CounterModule::ticksForTimer(uint64_t ticks) {
  const uint64_t now = std::min<uint64_t>(ticks, 0xFFFFFFFF);
  pendingTicks_ = ticks - now;
  return static_cast<uint32_t>(now);
}

uint32_t CounterModule::expired() {
  if (pendingTicks_) return ticksForTimer(pendingTicks_);
  rawInterrupt_ = true;
  if (control_ & kInterruptEnable) intr_out.drive(true);
  if (control_ & kOneShot) return 0;
  const uint64_t freeRunning = control_ & k32Bits ? 0xFFFFFFFF : 0xFFFF;
  return ticksForTimer((control_ & kPeriodic ? load_ : freeRunning) << prescaleShift());
}

uint32_t CounterModule::value() {
  const uint64_t counting = timer.remaining();  // time may pass here, which changes pendingTicks_
  return static_cast<uint32_t>((pendingTicks_ + counting) >> prescaleShift());
}

void CounterModule::clearInterrupt() {
  rawInterrupt_ = false;
  intr_out.drive(false);
}
