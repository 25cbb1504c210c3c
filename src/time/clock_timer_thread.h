// Clock timers for owners that may have to wait when they are called back, for example for a bus access. They
// are used like a ClockTimer, but call back on a thread of their own. If `signal` returns a number of ticks,
// they count from its return.
#pragma once

#include "framework/ports.h"
#include "time/thread_event.h"

namespace kt {

/// A clock timer, a thread, and the event with which the timer wakes the thread.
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
  bool isDue_ = false;  // the timer has expired, but the thread hasn't called back yet
};

/// The same with 32-bit counts.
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
