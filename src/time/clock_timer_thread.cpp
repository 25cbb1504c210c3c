#include "time/clock_timer_thread.h"

#include <utility>

namespace kt {

const ComponentType& ClockTimerThread::type() {
  using T = ClockTimerThread;
  static const ComponentType type{
      .name = "ClockTimerThread",
      .description =
          "A ClockTimerThread(64) is a drop-in replacement for a ClockTimer(64) component. The main difference to the ClockTimer component is that the ClockTimerThread runs the signal() callback from a proper scheduler thread. This mean that the signal() function may directly or indirectly invoke wait() functions to wait for time or events. This is not allowed for the ClockTimer component which does not use a thread. Components which issue bus transactions from within the timer signal() callback must use ClockTimerThread(64) rather than ClockTimer(64).",
      .kind = "Clocking",
      .ports = {{"timer_callback", &T::timer_callback},
                {"timer_control", &T::timer_control},
                {"clk_in", &T::clk_in}},
      .make = make<T>};
  return type;
}

ClockTimerThread::ClockTimerThread(const Creation& creation)
    : ComponentWithSchedulerAccess(creation),
      timer_(scheduler_, relativeInstancePath(), [this] { return expire(), 0; }),
      due_(scheduler_.createThreadSignal(relativeInstancePath())),
      thread_(scheduler_.createThread(relativeInstancePath(), *this)) {}

void ClockTimerThread::onBuilt() {
  timer_callback.signal.addDefaultBinding([] { return 0u; });
  clk_in.setClock.addBinding([this](v1_scheduler::FrequencySource* clock) { timer_.attach(clock); });
  timer_control.set.addBinding([this](uint32_t cycles) {
    isDue_ = false;
    timer_.set(cycles);
  });
  timer_control.cancel.addBinding([this] {
    isDue_ = false;
    timer_.cancel();
  });
  timer_control.isSet.addBinding([this] { return isDue_ || timer_.isSet(); });
  timer_control.remaining.addBinding([this] { return static_cast<uint32_t>(timer_.remaining()); });
}

std::optional<uint64_t> ClockTimerThread::getThreadProperty(v1_scheduler::ThreadProperty property) const {
  // Whoever listens to the owner's accesses runs on this stack, too.
  if (property == v1_scheduler::ThreadProperty::StackSize) return 2 << 20;
  return {};
}

void ClockTimerThread::expire() {
  isDue_ = true;
  due_->notify();
}

void ClockTimerThread::threadProc() {
  for (;;) {
    while (!isDue_) scheduler_.wait(*due_);
    isDue_ = false;
    if (const uint32_t next = timer_callback.signal()) timer_.set(next);
  }
}

}  // namespace kt
