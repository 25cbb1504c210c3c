// A scheduler for tests of components, without SystemC. Its time passes only when it is told to:
//
//   kt::ManualSimulation simulation;
//   auto uart = Uart::type().instantiate("uart", &simulation);
//   simulation.scheduler.advance(1'000'000);  // a microsecond
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "framework/interfaces.h"
#include "time/scheduler.h"
#include "time/timer_queue.h"

namespace kt {

/// Timers and threads work as in a simulation, except for their order if they are due at the same time: here,
/// it is the order in which they were set. In a simulation, timers run before threads.
class ManualScheduler final : public v1_scheduler::SchedulerInterfaceForComponents, private TimerQueue {
 public:
  /// Lets this many ticks pass, each a picosecond, and runs everything that is due by then.
  void advance(uint64_t ticks);
  void advanceSeconds(double seconds) { advance(secondsToTicks(seconds, *this)); }

  std::unique_ptr<v1_scheduler::Timer> createTimer(const std::string& name,
                                                   v1_scheduler::TimerCallback callback) override {
    return create(name, std::move(callback));
  }
  std::unique_ptr<v1_scheduler::ThreadSignal> createThreadSignal(const std::string& name) override;
  std::unique_ptr<v1_scheduler::SchedulerThread> createThread(
      const std::string& name, v1_scheduler::SchedulerRunnable& runnable) override;
  v1_scheduler::SchedulerThread* getCurrentThread() const override;
  /// If the caller isn't one of these threads, this advances the time itself.
  void wait(uint64_t ticks) override;
  void wait(v1_scheduler::ThreadSignal& signal) override;
  uint64_t getCurrentTime() const override { return now_; }
  double getTickPeriod() const override { return 1e-12; }
  void setGlobalQuantum(uint64_t ticks) override { quantum_ = ticks; }
  uint64_t getGlobalQuantum() const override { return quantum_; }
  void setMinSyncLatency(uint64_t ticks) override { minSyncLatency_ = ticks; }
  uint64_t getMinSyncLatency() const override { return minSyncLatency_; }
  uint64_t getNextSyncPoint() const override { return quantum_; }
  uint64_t getTimeToNextEvent() const override { return quantum_; }
  void stopRequest() override {}
  void stopAcknowledge(v1_scheduler::SchedulerRunnable& runnable) override { runnable.clearStopRequest(); }

 private:
  class Thread;
  class Signal;

  uint64_t now() const override { return now_; }
  uint64_t callersTime() const override { return timeOfCaller(*this); }
  void expireAt(std::optional<uint64_t> time) override { next_ = time; }

  uint64_t now_ = 0;
  std::optional<uint64_t> next_;
  uint64_t quantum_ = 100'000'000;  // with 0, the processor would switch host threads in every cycle
  uint64_t minSyncLatency_ = 0;
  std::vector<Thread*> threads_;
  Thread* current_ = nullptr;
};

/// The context in which tests create a component.
class ManualSimulation : public SimulationContext {
 public:
  ManualSimulation();
  eslapi::KUInterfaceRegistry* getGlobalInterface() override { return &interfaces_; }

  ManualScheduler scheduler;

 private:
  eslapi::KUInterfaceRegistry interfaces_{"test"};
  SimpleComponentRegistry components_{&interfaces_};
};

}  // namespace kt
