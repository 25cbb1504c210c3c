// A timer that uses the host's clock. It replaces a clock timer if the system counter is to follow real time.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <thread>

#include "components/component_type.h"
#include "foundations/tasks.h"
#include "framework/ports.h"
#include "time/scheduler_access.h"

/// Counts ticks of a frequency that its owner sets. A host thread waits for the end of the count; the owner
/// is then called on the simulation thread.
class RealtimeClockTimer final : public kt::ComponentWithSchedulerAccess {
 public:
  static const kt::ComponentType& type();
  using ComponentWithSchedulerAccess::ComponentWithSchedulerAccess;
  ~RealtimeClockTimer() override { stopThread(); }

 private:
  using Clock = std::chrono::steady_clock;

  void onTerminate() override;

  void set(uint64_t ticks);
  void cancel();
  uint64_t remaining() const;
  void setFrequency(uint64_t hertz);

  void setDeadline(std::optional<Clock::time_point> deadline);
  void expired();
  void waitForDeadlines();
  void stopThread();

  kt::TimerCallback64 timer_callback;

  // The count is computed from its start, so that no rounding errors add up.
  uint64_t frequency_ = 0;         // in hertz
  uint64_t checkedFrequency_ = 0;  // the last one that was checked for accuracy
  uint64_t ticks_ = 0;
  Clock::time_point start_;
  bool isSet_ = false;
  uint64_t countNumber_ = 0;  // of the current count: the end of an earlier one is ignored

  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::optional<Clock::time_point> deadline_;
  uint64_t deadlineNumber_ = 0;  // of the count that the deadline belongs to
  uint64_t endedNumber_ = 0;     // of the last count that has ended
  bool quits_ = false;

  // Expires in simulated time, so nothing happens while a debugger has stopped the simulation.
  const std::unique_ptr<kt::v1_scheduler::Timer> simulatedTimer_ =
      scheduler_.createTimer(getName(), [this]() -> uint64_t {
        expired();
        return 0;
      });
  kt::AsyncSignal wake_{[this] { simulatedTimer_->set(0); }};
  std::thread thread_;
};
