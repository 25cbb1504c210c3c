// Clock timers for owners that wait when they are called back, as a bus access may. Each takes the place of a
// ClockTimer, but calls back on a thread of its own. Ticks that `signal` answers count from its return.
#pragma once

#include "framework/ports.h"
#include "time/thread_event.h"

namespace kt {

/// A clock timer, a thread, and an event by which the first wakes the second.
class ClockTimerThread64 final : public WroughtComponent {
 public:
  static const ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  uint64_t expire();
  void callBack(uint32_t id, void* data);

  TimerCallback64 timer_callback;
  TimerControl64 timer_control;
  SchedulerThreadEventControl expired_;
  bool isDue_ = false;  // the time is over and the thread hasn't called back yet
};

/// The same with counts of 32 bits.
class ClockTimerThread final : public WroughtComponent {
 public:
  static const ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onBuilt() override;
  uint64_t signal() { return timer_callback.signal(); }

  TimerCallback timer_callback;
  TimerControl timer_control;
  TimerControl64 timer_;
};

}  // namespace kt
