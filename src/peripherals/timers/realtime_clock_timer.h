// A timer on the host's clock: it takes the place of a clock timer where simulated time is to follow the real
// one.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <thread>

#include "components/component_type.h"
#include "framework/ports.h"
#include "framework/tasks.h"
#include "time/scheduler_access.h"

/// Counts ticks of a frequency that its owner sets. A thread of the host waits for the end of the count; the
/// owner hears of it on the simulation thread.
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

  // Whole ticks since a point in time: nothing is lost, however long the count.
  uint64_t frequency_ = 0;  // in hertz
  uint64_t judged_ = 0;     // the last one that was found fit, or that users were warned of
  uint64_t ticks_ = 0;
  Clock::time_point start_;
  bool isSet_ = false;
  uint64_t setting_ = 0;  // numbers them: the end of an earlier one doesn't count

  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::optional<Clock::time_point> deadline_;
  uint64_t waitsFor_ = 0;  // the setting that has the deadline
  uint64_t hasEnded_ = 0;  // the last one that was over
  bool quits_ = false;

  // While a debugger holds the simulation, nothing expires in it.
  const std::unique_ptr<kt::v1_scheduler::Timer> whenRunning_ =
      scheduler_.createTimer(getName(), [this]() -> uint64_t {
        expired();
        return 0;
      });
  kt::AsyncSignal wake_{[this] { whenRunning_->set(0); }};
  std::thread thread_;
};
