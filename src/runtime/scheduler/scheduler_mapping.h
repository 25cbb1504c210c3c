// The scheduler that components see, built on SystemC. Its threads are SystemC threads, which are coroutines
// of one host thread. Its timers share one SystemC method. Its quanta come from TLM's global quantum.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <systemc>

#include "runtime/scheduler/support.h"
#include "time/scheduler.h"
#include "time/timer_queue.h"

namespace scx {

class scx_simcontrol_if;

class scheduler_mapping final : public kt::v1_scheduler::SchedulerInterfaceForComponents,
                                private kt::TimerQueue {
 public:
  /// Create it before elaboration ends and before any thread, so that early requests are served first.
  explicit scheduler_mapping(scx_simcontrol_if& controller);
  ~scheduler_mapping() override;

  std::unique_ptr<kt::v1_scheduler::Timer> createTimer(const std::string& name,
                                                       kt::v1_scheduler::TimerCallback callback) override;
  std::unique_ptr<kt::v1_scheduler::ThreadSignal> createThreadSignal(const std::string& name) override;
  std::unique_ptr<kt::v1_scheduler::SchedulerThread> createThread(
      const std::string& name, kt::v1_scheduler::SchedulerRunnable& runnable) override;
  kt::v1_scheduler::SchedulerThread* getCurrentThread() const override;

  void wait(uint64_t ticks) override;
  void wait(kt::v1_scheduler::ThreadSignal& signal) override;

  uint64_t getCurrentTime() const override;
  double getTickPeriod() const override;

  void setGlobalQuantum(uint64_t ticks) override;
  uint64_t getGlobalQuantum() const override;
  void setMinSyncLatency(uint64_t ticks) override;
  uint64_t getMinSyncLatency() const override { return minSyncLatency_; }
  uint64_t getNextSyncPoint() const override;
  uint64_t getTimeToNextEvent() const override;

  void stopRequest() override;
  void stopAcknowledge(kt::v1_scheduler::SchedulerRunnable& runnable) override;

  /// Whether a thread has run ahead, to a time that the others haven't reached yet.
  bool isAnyThreadAhead() const { return std::max(furthestTime_, callersTime()) > now(); }
  /// Whether SystemC has started to run. Any thread may call it.
  bool hasStarted() const { return started_; }

 private:
  class Thread;
  class Signal;
  class TracedTimer;
  class WakeUp;
  class StopRequest;

  /// Calls `wait`, during which other coroutines run.
  template <typename Wait>
  void suspend(Wait wait);
  void serveOtherThreads();
  uint64_t timeToNextNotification() const;  // by SystemC; the largest number if there is none
  /// Shortens the current thread's quantum, because the thread has caused something that it mustn't run past.
  void breakQuantum() const;

  // The timers.
  uint64_t now() const override { return getCurrentTime(); }
  uint64_t callersTime() const override { return kt::timeOfCaller(*this); }
  void expireAt(std::optional<uint64_t> time) override;

  const SchedulerTraces traces_;
  scx_simcontrol_if& controller_;
  const bool setsQuanta_;  // whether threads get quanta: only if QUARNEL_DISABLE_TA=1, the program's default
  const double tickPeriod_;
  uint64_t minSyncLatency_ = 0;
  Thread* current_ = nullptr;  // null while SystemC's own processes run
  int dueThreads_ = 0;         // that continue right now, and so aren't in SystemC's queue of events
  uint64_t furthestTime_ = 0;  // the latest time that a thread has run to
  static constexpr uint64_t kNever = ~uint64_t{0};
  // Threads that reach this time wait until the requests of other host threads have been served.
  uint64_t serviceTime_ = kNever;
  sc_core::sc_event serviceEnded_;
  std::atomic<bool> started_ = false;
  sc_core::sc_event timersEvent_;
  // It does nothing when it expires. Setting it ends the quantum of a thread that has posted a task itself.
  const std::unique_ptr<kt::v1_scheduler::Timer> ownTask_ = create("own task", [] { return 0; });
  std::unique_ptr<WakeUp> wakeUp_;
  std::unique_ptr<StopRequest> stop_;
};

}  // namespace scx
