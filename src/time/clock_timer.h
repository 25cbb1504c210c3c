// Counts the ticks of a clock, and calls its owner when they have passed.
#pragma once

#include <string>

#include "framework/ports.h"
#include "time/frequency.h"
#include "time/scheduler_access.h"

namespace kt {

/// Counts with one timer of the scheduler. If the clock's frequency changes, the number of ticks that are
/// left stays the same. While the clock stands still, so does the count.
class CycleTimer {
 public:
  /// `expired` returns the number of ticks until its next call, or 0 for none.
  CycleTimer(v1_scheduler::SchedulerInterfaceForComponents& scheduler, const std::string& name,
             std::function<uint64_t()> expired);

  void attach(v1_scheduler::FrequencySource* clock) { clock_.follow(clock); }
  bool hasClock() const { return clock_.source(); }
  void set(uint64_t cycles);
  void cancel();
  bool isSet() const { return waiting_ || timer_->isSet(); }
  uint64_t remaining() const;

 private:
  uint64_t timerExpired();
  uint64_t takeStep();
  void clockChanged();

  v1_scheduler::SchedulerInterfaceForComponents& scheduler_;
  const std::function<uint64_t()> expired_;
  FollowedClock clock_{[this] { clockChanged(); }};
  double frequency_ = 0;
  uint64_t longestStep_ = 1;  // the cycles that one setting of the timer can count
  uint64_t left_ = 0;         // cycles beyond those that the timer counts now
  bool waiting_ = false;      // for a clock that runs
  std::unique_ptr<v1_scheduler::Timer> timer_;
};

/// The component, whose ports take 32-bit or 64-bit counts. If its owner accesses a bus when the ticks have
/// passed, use a ClockTimerThread instead: in a call of this timer, nothing can wait, so the access fails if
/// a memory's gate is shut.
template <class Count>
class BasicClockTimer final : public ComponentWithSchedulerAccess {
 public:
  static const ComponentType& type();
  explicit BasicClockTimer(const Creation& creation);
  ~BasicClockTimer() override { clk_in.unbindAll(); }

 private:
  void onBuilt() override;
  void set(Count cycles);
  /// Saves or restores the remaining ticks: a text with their number, or "None".
  void serializeState(const char* name, cp::SerializationInterface* state) override;

  ClockSignal clk_in;
  TimerCallbackPort<Count> timer_callback;
  TimerControlPort<Count> timer_control;
  CycleTimer timer_;
  bool hasWarned_ = false;
};
using ClockTimer = BasicClockTimer<uint32_t>;
using ClockTimer64 = BasicClockTimer<uint64_t>;

}  // namespace kt
