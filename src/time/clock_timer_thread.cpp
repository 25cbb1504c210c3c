#include "time/clock_timer_thread.h"

#include "time/clock_timer.h"
#include "time/scheduler_thread.h"

namespace kt {

const ComponentType& ClockTimerThread64::type() {
  using T = ClockTimerThread64;
  static const ComponentType type{
      .name = "ClockTimerThread64",
      .description =
          "A ClockTimerThread64 is a drop-in replacement for ClockTimer64. The main difference to the ClockTimer component is that the ClockTimerThread runs the signal() callback from a proper scheduler thread. This mean that the signal() function may directly or indirectly invoke wait() functions to wait for time or events. This is not allowed for the ClockTimer component which does not use a thread. Components which issue bus transactions from within the timer signal() callback must use ClockTimerThread(64) rather than ClockTimer(64).",
      .kind = "Clocking",
      .ports = {{"timer_callback", &T::timer_callback},
                {"timer_control", &T::timer_control},
                ownPort<ClockSignal>("clk_in")},
      .children = {{"timer", ClockTimer64::type()},
                   {"thread", SchedulerThread::type()},
                   {"thread_event", SchedulerThreadEvent::type()}},
      .wires = {{"clk_in", "thread.clk_in"},
                {"clk_in", "timer.clk_in"},
                {"thread.control", &T::callBack},
                {&T::expired_, "thread_event.control"},
                {"timer.timer_callback", &T::expire},
                {"timer_control", "timer.timer_control"}},
      .make = make<T>};
  return type;
}

/// The scheduler calls this, and must not be made to wait.
uint64_t ClockTimerThread64::expire() {
  isDue_ = true;
  expired_.notify();
  return 0;
}

void ClockTimerThread64::callBack(uint32_t, void*) {
  for (;;) {
    while (!isDue_) expired_.wait();
    isDue_ = false;
    if (const uint64_t next = timer_callback.signal()) timer_control.set(next);
  }
}

const ComponentType& ClockTimerThread::type() {
  using T = ClockTimerThread;
  static const ComponentType type{
      .name = "ClockTimerThread",
      .description =
          "A ClockTimerThread(64) is a drop-in replacement for a ClockTimer(64) component. The main difference to the ClockTimer component is that the ClockTimerThread runs the signal() callback from a proper scheduler thread. This mean that the signal() function may directly or indirectly invoke wait() functions to wait for time or events. This is not allowed for the ClockTimer component which does not use a thread. Components which issue bus transactions from within the timer signal() callback must use ClockTimerThread(64) rather than ClockTimer(64).",
      .kind = "Clocking",
      .ports = {{"timer_callback", &T::timer_callback},
                {"timer_control", &T::timer_control},
                ownPort<ClockSignal>("clk_in")},
      .children = {{"timer", ClockTimerThread64::type()}},
      .wires = {{"clk_in", "timer.clk_in"},
                {"timer.timer_callback", &T::signal},
                {&T::timer_, "timer.timer_control"}},
      .make = make<T>};
  return type;
}

void ClockTimerThread::onBuilt() {
  timer_control.cancel.addBinding([this] { timer_.cancel(); });
  timer_control.set.addBinding([this](uint32_t ticks) { timer_.set(ticks); });
  timer_control.isSet.addBinding([this] { return timer_.isSet(); });
  timer_control.remaining.addBinding([this] { return static_cast<uint32_t>(timer_.remaining()); });
}

}  // namespace kt
