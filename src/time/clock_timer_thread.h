// A clock timer for owners that wait when they are called back, as a bus access may.
#pragma once

#include <memory>

#include "time/clock_timer.h"

namespace kt {

/// Takes the place of a ClockTimer and calls back on a thread of its own. Ticks that `signal` answers count
/// from its return.
class ClockTimerThread final : public ComponentWithSchedulerAccess, private v1_scheduler::SchedulerRunnable {
 public:
  static const ComponentType& type();
  explicit ClockTimerThread(const Creation& creation);
  ~ClockTimerThread() override { clk_in.unbindAll(); }

 private:
  void onBuilt() override;
  void onInit() override { thread_->start(); }
  void threadProc() override;
  std::optional<uint64_t> getThreadProperty(v1_scheduler::ThreadProperty property) const override;
  void expire();

  ClockSignal clk_in;
  TimerCallback timer_callback;
  TimerControl timer_control;
  CycleTimer timer_;
  bool isDue_ = false;  // the time is over and the thread hasn't called back yet
  std::unique_ptr<v1_scheduler::ThreadSignal> due_;
  std::unique_ptr<v1_scheduler::SchedulerThread> thread_;
};

}  // namespace kt
