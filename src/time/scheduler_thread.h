// Threads of simulated time for components that have to wait in the middle of their work.
#pragma once

#include <memory>
#include <vector>

#include "framework/ports.h"
#include "time/frequency.h"
#include "time/scheduler_access.h"

namespace kt {

struct SchedulerThreadParameters {
  uint64_t stackSize;  // in bytes
};

struct SchedulerThreadControl : Port {
  /// For these threads: waits for this many ticks of the clock, and first for the clock if it stands still.
  SlaveConnector<void(uint64_t ticks)> waitTicks{this, "waitTicks"};
  /// Starts another thread, which calls `threadProc(id, data)`. Without parameters, its stack has 2 MiB.
  SlaveConnector<void(uint32_t id, void* data, const SchedulerThreadParameters* parameters)> setupThread{
      this, "setupThread"};
  /// The owner's work. A thread ends when this returns.
  MasterConnector<void(uint32_t id, void* data)> threadProc{this, "threadProc"};
};

/// `init` starts the first thread, with the id 0 and no data.
class SchedulerThread final : public ComponentWithSchedulerAccess {
 public:
  static const ComponentType& type();
  explicit SchedulerThread(const Creation& creation);
  ~SchedulerThread() override;

 private:
  class Thread;

  void onInit() override { setupThread(0, nullptr, nullptr); }
  void onTerminate() override { forgetFinished(); }
  void waitTicks(uint64_t ticks);
  void setupThread(uint32_t id, void* data, const SchedulerThreadParameters* parameters);
  void forgetFinished();

  ClockSignal clk_in;
  SchedulerThreadControl control;
  const std::unique_ptr<v1_scheduler::ThreadSignal> clockChanged_;
  FollowedClock clock_{[this] { clockChanged_->notify(); }};
  std::vector<std::unique_ptr<Thread>> threads_;
  bool hasWarned_ = false;
};

}  // namespace kt
