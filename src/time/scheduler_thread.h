// Threads of simulated time for components that have to wait in the middle of their work.
#pragma once

#include <memory>
#include <vector>

#include "framework/ports.h"
#include "time/scheduler_access.h"

namespace kt {

struct SchedulerThreadParameters {
  uint64_t stackSize;  // in bytes
};

struct SchedulerThreadControl : Port {
  /// For these threads: lets so many ticks of the clock pass.
  SlaveConnector<void(uint64_t ticks)> waitTicks{this, "waitTicks"};
  /// One more thread, which will call `threadProc(id, data)`. Without parameters its stack has 2 MiB.
  SlaveConnector<void(uint32_t id, void* data, const SchedulerThreadParameters* parameters)> setupThread{
      this, "setupThread"};
  /// The holder's work. A thread ends when it returns.
  MasterConnector<void(uint32_t id, void* data)> threadProc{this, "threadProc"};
};

/// From `init` on it has one thread, with the id 0 and no data.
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
  std::vector<std::unique_ptr<Thread>> threads_;
};

}  // namespace kt
