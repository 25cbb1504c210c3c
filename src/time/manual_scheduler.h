// A scheduler whose time passes when it is told to: for the tests of components, without SystemC.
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

/// Its timers and threads work as they do in a simulation, but what is due at one time comes in the order in
/// which it was set. There, timers come before threads.
class ManualScheduler final : public v1_scheduler::SchedulerInterfaceForComponents, private TimerQueue {
 public:
  /// Lets so many ticks pass, each a picosecond, and calls back what is due on the way.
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
  /// Without a thread that could wait, the time passes here.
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
  uint64_t quantum_ = 100'000'000;  // without one, the processor changes host threads in every cycle
  uint64_t minSyncLatency_ = 0;
  std::vector<Thread*> threads_;
  Thread* current_ = nullptr;
};

/// What a component under test is created with.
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
