#include "runtime/scheduler/scheduler_mapping.h"

#include <tlm_core/tlm_2/tlm_quantum/tlm_global_quantum.h>
#include <unistd.h>
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "foundations/numbers.h"
#include "foundations/tasks.h"
#include "runtime/simcontroller.h"

namespace scx {

using kt::v1_scheduler::FrequencySource;
using kt::v1_scheduler::SchedulerRunnable;
using kt::v1_scheduler::ThreadProperty;
using Traces = SchedulerTraces;

namespace {

using Number = unsigned long long;  // the type for printf's %llu

constexpr Trace trace("scx::scheduler_mapping"), threadTrace("scx::scheduler_mapping_Thread"),
    processTrace("scx::scheduler_mapping_sc_thread"), timerTrace("scx::scheduler_mapping_Timer"),
    methodTrace("scx::scheduler_mapping_sc_method"), signalTrace("scx::scheduler_mapping_ThreadSignal"),
    eventTrace("scx::scheduler_mapping_sc_event");

bool isOne(const char* variable) {
  const char* value = std::getenv(variable);
  return value && std::strcmp(value, "1") == 0;
}

int stackSize(const SchedulerRunnable& runnable) {
  // SystemC needs at least three pages, one of them as a guard. On some hosts, a page has 64 KiB.
  const uint64_t page = sysconf(_SC_PAGESIZE);
  const uint64_t least = std::max<uint64_t>(0x20000, 3 * page), most = 0x80000000 - page;
  uint64_t asked = runnable.getThreadProperty(ThreadProperty::StackSize).value_or(0);
  return static_cast<int>((std::clamp(asked, least, most) + page - 1) / page * page);
}

}  // namespace

SchedulerTraces::SchedulerTraces() : flags(kt::environmentNumber("SCX_EVS_VERBOSE")) {}

/// A thread of simulated time. Its SystemC process can outlive it.
class scheduler_mapping::Thread final : public kt::v1_scheduler::SchedulerThread,
                                        private kt::v1_scheduler::FrequencyObserver {
 public:
  Thread(scheduler_mapping& scheduler, std::string name, SchedulerRunnable& runnable)
      : scheduler_(scheduler), name_(std::move(name)), runnable_(runnable) {}

  ~Thread() override {
    if (traces(Traces::Threads)) {
      threadTrace("~scheduler_mapping_Thread() name=%s", name_.c_str());
      trace("remove_thread()");
    }
    if (source_) source_->removeFrequencyObserver(*this);
    if (body_ && *body_) terminate();
    if (process_.valid() && running_) process_.suspend();
  }

  const std::string& getName() const override { return name_; }
  SchedulerRunnable& getRunnable() const override { return runnable_; }

  void setFrequency(FrequencySource* source) override {
    if (!scheduler_.setsQuanta_) {
      getReportHandler().warning(kDeprecated, "%s: kt::SchedulerThread::setFrequency() is not supported",
                                 name_.c_str());
    }
    if (source_) source_->removeFrequencyObserver(*this);
    source_ = source;
    if (source_) source_->addFrequencyObserver(*this);
    readFrequency("setFrequency");
  }

  void start() override {
    if (traces(Traces::Threads)) threadTrace("start() name=%s", name_.c_str());
    if (body_) return;
    if (scheduler_.setsQuanta_) setDefaultQuantum(threadTrace);
    const int stack = stackSize(runnable_);
    if (traces(Traces::Threads)) processTrace("scheduler_mapping_sc_thread() name=%s", name_.c_str());
    if (traces(Traces::SystemC)) {
      processTrace("scheduler_mapping_sc_thread('%s'): sc_core::sc_spawn(thread_proc, stack_size=%d)",
                   name_.c_str(), stack);
    }
    body_ = std::make_shared<Thread*>(this);
    sc_core::sc_spawn_options options;
    options.set_stack_size(stack);
    process_ = sc_core::sc_spawn(
        [body = body_] {
          if (*body) (*body)->run();
        },
        sc_core::sc_gen_unique_name("thread"), &options);
    if (traces(Traces::Threads)) threadTrace("start() name=%s returned", name_.c_str());
  }

  /// Called after a wait. The quantum ends where the thread should wait again.
  void setNextQuantum() {
    const uint64_t ticks = scheduler_.getNextSyncPoint();
    if (traces(Traces::Threads)) {
      processTrace("set_next_quantum_size() name=%s: scheduler_mapping::getNextSyncPoint()=%.9fs",
                   name_.c_str(), seconds(ticks));
    }
    setQuantum(ThreadProperty::BreakQuantum, ticks);
  }

  /// The same, but called in the middle of a quantum.
  void breakQuantum() {
    const uint64_t ticks = scheduler_.getNextSyncPoint(), cycles = cyclesIn(ticks);
    if (traces(Traces::Threads)) {
      threadTrace("break_quantum(%.9fs) name=%s: runnable->breakQuantum(ticks=%llu)", seconds(ticks),
                  name_.c_str(), Number{cycles});
    }
    runnable_.breakQuantum(cycles);
  }

 private:
  bool traces(Traces::Group group) const { return scheduler_.traces_(group); }
  double seconds(uint64_t ticks) const { return static_cast<double>(ticks) * scheduler_.tickPeriod_; }

  void setDefaultQuantum(const Trace& trace) {
    const uint64_t ticks = scheduler_.getGlobalQuantum();
    if (traces(Traces::Threads)) {
      trace("set_default_quantum_size() name=%s: tlm::tlm_global_quantum::instance().get()=%.9fs",
            name_.c_str(), seconds(ticks));
    }
    setQuantum(ThreadProperty::DefaultQuantumSize, ticks);
  }

  /// The quantum is a length of time. The thread counts it in cycles of its own clock, and counts a cycle
  /// that has only begun as a whole one.
  uint64_t cyclesIn(uint64_t ticks) const {
    const double exact = static_cast<double>(ticks) * cyclesPerTick_;
    const auto whole = static_cast<uint64_t>(exact);
    const uint64_t cycles =
        whole + (exact - static_cast<double>(whole) > 1e-6);  // more than a rounding error
    return ticks ? std::max<uint64_t>(1, cycles) : 0;
  }

  void setQuantum(ThreadProperty which, uint64_t ticks) {
    const uint64_t quantum = cyclesIn(ticks);
    if (traces(Traces::Threads)) {
      const bool isDefault = which == ThreadProperty::DefaultQuantumSize;
      threadTrace("%s(%.9fs) name=%s: runnable->setThreadProperty(%s, ticks=%llu)",
                  isDefault ? "set_default_quantum_size" : "set_next_quantum_size", seconds(ticks),
                  name_.c_str(), isDefault ? "TP_DEFAULT_QUANTUM_SIZE" : "TP_BREAK_QUANTUM", Number{quantum});
    }
    runnable_.setThreadProperty(which, quantum);
  }

  void run() {
    running_ = true;
    scheduler_.current_ = this;
    if (traces(Traces::Threads)) processTrace("thread_proc() name=%s: enter", name_.c_str());
    if (scheduler_.setsQuanta_) setDefaultQuantum(processTrace);
    guarded(name_.c_str(), "thread", [this] { runnable_.threadProc(); });
    if (traces(Traces::Threads)) {
      processTrace("thread_proc() name=%s: thread terminated because thread function returned",
                   name_.c_str());
    }
    terminate();
    scheduler_.current_ = nullptr;
    running_ = false;
  }

  /// Leaves the process without anything to run.
  void terminate() {
    if (traces(Traces::Threads)) {
      processTrace("terminate() name=%s", name_.c_str());
      if (running_) processTrace("~scheduler_mapping_sc_thread() name=%s", name_.c_str());
    }
    *body_ = nullptr;
  }

  void readFrequency(const char* why) {
    const double frequency = source_ ? source_->getFrequency() : 0;
    if (traces(Traces::Threads)) {
      threadTrace("%s(%s:%.1fHz) name=%s", why, source_ ? source_->getName().c_str() : "(NULL)", frequency,
                  name_.c_str());
    }
    cyclesPerTick_ = frequency * scheduler_.tickPeriod_;
  }

  void notifyFrequencyChanged(FrequencySource&) override { readFrequency("notifyFrequencyChanged"); }
  void notifyFrequencySourceDestroyed(FrequencySource&) override {
    source_ = nullptr;
    readFrequency("notifyFrequencySourceDestroyed");
  }

  scheduler_mapping& scheduler_;
  const std::string name_;
  SchedulerRunnable& runnable_;
  FrequencySource* source_ = nullptr;
  double cyclesPerTick_ = 0;
  std::shared_ptr<Thread*> body_;  // what the process runs: this thread, or null
  sc_core::sc_process_handle process_;
  bool running_ = false;
};

/// A timer that traces its calls. Components get it only if timers are traced.
class scheduler_mapping::TracedTimer final : public kt::v1_scheduler::Timer {
 public:
  TracedTimer(const scheduler_mapping& scheduler, std::unique_ptr<Timer> timer)
      : scheduler_(scheduler), timer_(std::move(timer)) {}

  ~TracedTimer() override {
    timerTrace("~scheduler_mapping_Timer() name=%s", getName().c_str());
    trace("remove_timer()");
  }

  const std::string& getName() const override { return timer_->getName(); }
  bool isSet() const override {
    const bool isSet = timer_->isSet();
    timerTrace("isSet()=%d name=%s (timer_interval=%llu)", isSet, getName().c_str(),
               Number{timer_->remaining()});
    return isSet;
  }

  void set(uint64_t ticks) override {
    timerTrace("set(ticks=%llu)=1 name=%s", Number{ticks}, getName().c_str());
    timer_->set(ticks);
  }
  void cancel() override {
    timerTrace("cancel() name=%s", getName().c_str());
    timer_->cancel();
  }
  uint64_t remaining() const override {
    const uint64_t left = timer_->remaining();
    timerTrace("remaining()=%llu name=%s current=%llu", Number{left}, getName().c_str(),
               Number{scheduler_.getCurrentTime()});
    return left;
  }

 private:
  const scheduler_mapping& scheduler_;
  const std::unique_ptr<Timer> timer_;
};

class scheduler_mapping::Signal final : public kt::v1_scheduler::ThreadSignal {
 public:
  Signal(scheduler_mapping& scheduler, std::string name) : scheduler_(scheduler), name_(std::move(name)) {}

  ~Signal() override {
    if (!scheduler_.traces_(Traces::Signals)) return;
    signalTrace("~scheduler_mapping_ThreadSignal() name=%s", name_.c_str());
    Trace("scheduler_mapping")("remove_thread_signal()");
  }

  const std::string& getName() const override { return name_; }
  void notify() override {
    if (scheduler_.traces_(Traces::Signals)) signalTrace("notify() name=%s", name_.c_str());
    if (!sc_core::sc_is_running()) return;  // nobody can be waiting yet
    if (scheduler_.traces_(Traces::SystemC)) eventTrace("notify('thread_signal'): sc_event::notify()");
    // A waiting thread continues at the time of the thread that notifies it.
    const uint64_t lead = scheduler_.callersTime() - scheduler_.now();
    const bool isDue = lead == 0;
    isDue ? event.notify() : event.notify(sc_core::sc_time::from_value(lead));
    scheduler_.dueThreads_ += isDue;
    scheduler_.breakQuantum();
    scheduler_.dueThreads_ -= isDue;
  }

  sc_core::sc_event event;

 private:
  scheduler_mapping& scheduler_;
  const std::string name_;
};

/// Tells the simulation, from any host thread, that there is something to do. While it is attached, SystemC
/// waits for it instead of ending when no event is due: a key press can still wake a sleeping processor.
class scheduler_mapping::WakeUp final : public sc_core::sc_prim_channel {
 public:
  WakeUp() : sc_prim_channel(sc_core::sc_gen_unique_name("scx::wake_up")) { async_attach_suspending(); }
  ~WakeUp() override { async_detach_suspending(); }

  /// Returns false if it had already been raised, and nobody has reacted yet.
  bool raise() {
    if (raised_.exchange(true)) return false;
    async_request_update();
    return true;
  }
  /// For the only thread that waits. Returns when it has been raised since the last call.
  void await() {
    while (!raised_.exchange(false)) sc_core::wait(event_);
  }

 private:
  void update() override { event_.notify(sc_core::SC_ZERO_TIME); }

  std::atomic<bool> raised_ = false;
  sc_core::sc_event event_;
};

/// A stop request that no thread has accepted.
class scheduler_mapping::StopRequest final : public SchedulerRunnable {
 public:
  explicit StopRequest(const Traces& traces) : traces_(traces) {}
  std::string getName() const override { return "scx::clear_stop_request_proxy_class"; }
  void threadProc() override {}
  void clearStopRequest() override {
    if (traces_(Traces::Stops)) trace("clear_stop_request()");
    pending = false;
  }

  std::atomic<bool> pending = false;

 private:
  const Traces& traces_;
};

scheduler_mapping::scheduler_mapping(scx_simcontrol_if& controller)
    : controller_(controller),
      setsQuanta_(isOne("QUARNEL_DISABLE_TA")),
      tickPeriod_(sc_core::sc_time::from_value(1).to_seconds()),
      wakeUp_(std::make_unique<WakeUp>()),
      stop_(std::make_unique<StopRequest>(traces_)) {
  if (traces_.flags) trace("scheduler_mapping(): enabled verbose messages (flags 0x%04X)", traces_.flags);
  Trace("scx::scx_report_sc_time_has_from_value()")(
      "SystemC implementation has sc_core::sc_time::from_value(sc_dt::uint64)");
  kt::TaskQueue& tasks = kt::TaskQueue::instance();
  tasks.adoptCurrentThread();
  tasks.setPostedWorkRunner([](const auto& work) { guarded("scx::async_thread", "task", work); });
  tasks.setWaker([this] {
    if (traces_(Traces::Callbacks)) trace("addCallback()");
    const bool isNews = wakeUp_->raise();
    if (isNews && traces_(Traces::Callbacks)) trace("addCallback(): setting pending_callbacks...");
    if (getCurrentThread()) ownTask_->set(0);
  });
  wakeUp_->raise();  // for tasks that are already in the queue

  sc_core::sc_spawn_options expiry;
  expiry.spawn_method();
  expiry.dont_initialize();
  expiry.set_sensitivity(&timersEvent_);
  sc_core::sc_spawn([this] { expire(); }, sc_core::sc_gen_unique_name("timers"), &expiry);

  sc_core::sc_spawn_options options;
  options.set_stack_size(8 << 20);  // the calls of debuggers run here, and can be deep
  sc_core::sc_spawn([this] { serveOtherThreads(); }, sc_core::sc_gen_unique_name("scx::async_thread"),
                    &options);
  if (traces_(Traces::Stops)) trace("scheduler_mapping(): created async_thread...");
}

scheduler_mapping::~scheduler_mapping() {
  kt::TaskQueue::instance().setWaker({});
  kt::TaskQueue::instance().setPostedWorkRunner(nullptr);
}

std::unique_ptr<kt::v1_scheduler::Timer> scheduler_mapping::createTimer(
    const std::string& name, kt::v1_scheduler::TimerCallback callback) {
  if (traces_(Traces::Timers)) trace("createTimer(name=%s)", name.c_str());
  // A callback that has thrown is not called again.
  auto guardedCallback = [this, name, callback = std::move(callback), works = true]() mutable {
    uint64_t next = 0;
    if (!works) return next;
    if (traces_(Traces::Threads)) methodTrace("method_proc() name=%s: enter", name.c_str());
    works = guarded(name.c_str(), "method", [&] { next = callback(); });
    if (traces_(Traces::Threads)) methodTrace("method_proc() name=%s: leave", name.c_str());
    return next;
  };
  auto timer = create(name, std::move(guardedCallback));
  if (!traces_(Traces::Timers)) return timer;
  timerTrace("scheduler_mapping_Timer() name=%s", name.c_str());
  return std::make_unique<TracedTimer>(*this, std::move(timer));
}

void scheduler_mapping::expireAt(std::optional<uint64_t> time) {
  timersEvent_.cancel();
  if (!time) {
    if (traces_(Traces::SystemC)) eventTrace("notify('timer_loop_event'): sc_event::cancel()");
    return;
  }
  // 0 means the next delta cycle. A thread that asks what is due next doesn't see it, and would run past it.
  // SystemC keeps a cancelled notification until its time comes. With far ones, each reset of the board would
  // need more memory, so `expire` is called once a second even if nothing is due.
  constexpr uint64_t kSecond = uint64_t{1} << 40;
  const uint64_t ticks = std::clamp<uint64_t>(*time - now(), current_ ? 1 : 0, kSecond);
  if (traces_(Traces::SystemC)) {
    eventTrace("notify('timer_loop_event'): sc_event::notify(%llu)", Number{ticks});
  }
  timersEvent_.notify(sc_core::sc_time::from_value(ticks));
  breakQuantum();
}

std::unique_ptr<kt::v1_scheduler::ThreadSignal> scheduler_mapping::createThreadSignal(
    const std::string& name) {
  if (traces_(Traces::Signals)) trace("createThreadSignal(name=%s)", name.c_str());
  return std::make_unique<Signal>(*this, name);
}

std::unique_ptr<kt::v1_scheduler::SchedulerThread> scheduler_mapping::createThread(
    const std::string& name, SchedulerRunnable& runnable) {
  if (traces_(Traces::Threads)) {
    const std::string body = runnable.getName();
    trace("createThread(name=%s, runnable=%s)", name.c_str(), body.empty() ? "(NULL)" : body.c_str());
  }
  return std::make_unique<Thread>(*this, name, runnable);
}

kt::v1_scheduler::SchedulerThread* scheduler_mapping::getCurrentThread() const {
  return kt::TaskQueue::instance().isSimulationThread() ? current_ : nullptr;
}

template <typename Wait>
void scheduler_mapping::suspend(Wait wait) {
  Thread* thread = std::exchange(current_, nullptr);
  if (thread) {
    const auto lead = thread->getRunnable().getThreadProperty(ThreadProperty::LocalTime);
    furthestTime_ = std::max(furthestTime_, now() + lead.value_or(0));
  }
  wait();
  while (thread && now() >= serviceTime_) sc_core::wait(serviceEnded_);
  current_ = thread;
  if (!setsQuanta_) return;
  if (thread) {
    thread->setNextQuantum();
  } else if (traces_(Traces::Threads)) {
    trace("wait(): not setting next quantum size because not in one of our sc_threads");
  }
}

void scheduler_mapping::wait(uint64_t ticks) {
  if (traces_(Traces::Threads)) {
    trace("wait(%llu, thread='%s')", Number{ticks}, current_ ? current_->getName().c_str() : "(unkown)");
  }
  if (traces_(Traces::SystemC)) trace("wait(): sc_core::wait(%llu)", Number{ticks});
  const bool isDue = ticks == 0;
  dueThreads_ += isDue;
  suspend([&] { sc_core::wait(sc_core::sc_time::from_value(ticks)); });
  dueThreads_ -= isDue;
}

void scheduler_mapping::wait(kt::v1_scheduler::ThreadSignal& signal) {
  if (traces_(Traces::Signals)) {
    trace("wait(threadSignal=%s, thread='%s')", signal.getName().c_str(),
          current_ ? current_->getName().c_str() : "(unkown)");
  }
  if (traces_(Traces::SystemC)) trace("wait(): sc_core::wait(thread_signal_event)");
  suspend([&] { sc_core::wait(static_cast<Signal&>(signal).event); });
}

uint64_t scheduler_mapping::getCurrentTime() const { return sc_core::sc_time_stamp().value(); }

double scheduler_mapping::getTickPeriod() const { return tickPeriod_; }

void scheduler_mapping::setGlobalQuantum(uint64_t ticks) {
  if (traces_(Traces::Quantum)) trace("setGlobalQuantum(ticks=%llu)", Number{ticks});
  tlm::tlm_global_quantum::instance().set(sc_core::sc_time::from_value(ticks));
}

uint64_t scheduler_mapping::getGlobalQuantum() const {
  return tlm::tlm_global_quantum::instance().get().value();
}

void scheduler_mapping::setMinSyncLatency(uint64_t ticks) {
  if (traces_(Traces::Quantum)) trace("setMinSyncLatency(ticks=%llu)", Number{ticks});
  minSyncLatency_ = ticks;
}

uint64_t scheduler_mapping::getNextSyncPoint() const {
  uint64_t sync = tlm::tlm_global_quantum::instance().compute_local_quantum().value();
  if (traces_(Traces::SystemC)) {
    trace("getNextSyncPoint(): tlm::tlm_global_quantum::instance().compute_local_quantum()=%llu",
          Number{sync});
  }
  if (sync / 2 >= minSyncLatency_) {
    const uint64_t event = timeToNextNotification();
    // An event that is due before the end of the shortest quantum mustn't wait for the end of a whole one.
    if (event > 0 && event <= sync - minSyncLatency_) sync = std::max(event, minSyncLatency_);
  }
  if (traces_(Traces::Quantum)) trace("getNextSyncPoint(): %llu", Number{sync});
  return sync;
}

uint64_t scheduler_mapping::getTimeToNextEvent() const {
  return dueThreads_ > 0 ? 0 : timeToNextNotification();
}

uint64_t scheduler_mapping::timeToNextNotification() const {
  // Unlike SystemC's other functions, next_time() ignores the requests of other host threads. If these
  // counted, runs would differ.
  sc_core::sc_time next;
  const bool isDue = sc_core::sc_get_curr_simcontext()->next_time(next);
  return isDue ? next.value() - getCurrentTime() : std::numeric_limits<uint64_t>::max();
}

void scheduler_mapping::breakQuantum() const {
  if (current_) current_->breakQuantum();
}

void scheduler_mapping::stopRequest() {
  const auto* const thread = getCurrentThread();
  if (traces_(Traces::Stops) && !kt::TaskQueue::instance().isSimulationThread()) {
    trace("stopRequest() from non-simulation thread");
  } else if (traces_(Traces::Stops)) {
    trace("stopRequest() from simulation thread (sending stop request to %s)",
          thread ? "current runnable" : "scheduler adapter itself");
  }
  if (thread && thread->getRunnable().stopRequest()) return;
  if (traces_(Traces::Stops)) trace("push_stop_request(): setting stop_request...");
  stop_->pending = true;
  wakeUp_->raise();
}

void scheduler_mapping::stopAcknowledge(SchedulerRunnable& runnable) {
  if (traces_(Traces::Stops)) {
    trace("stopAcknowledge(runnable->getName()=%s) enter (pausing (blocking) simulation)",
          runnable.getName().c_str());
  }
  suspend([&] { controller_.stop_acknowledge(runnable); });
  if (traces_(Traces::Stops)) {
    trace("stopAcknowledge(runnable->getName()=%s) leave (resuming simulation)", runnable.getName().c_str());
  }
}

void scheduler_mapping::serveOtherThreads() {
  started_ = true;
  for (;;) {
    if (traces_(Traces::Stops)) trace("async_thread_proc(): waiting for async request...");
    wakeUp_->await();
    // Lets the board's clocks catch up with the program, which waits for them: other host threads must find
    // both at the same time.
    serviceTime_ = std::max(furthestTime_, now());
    while (furthestTime_ > now()) sc_core::wait(sc_core::sc_time::from_value(furthestTime_ - now()));
    while (stop_->pending) {
      if (traces_(Traces::Stops)) trace("stop_acknowledge_from_async_stop_thread()");
      stopAcknowledge(*stop_);
    }
    if (traces_(Traces::Callbacks)) trace("process_async_callbacks()");
    Trace("SimulationEngine")("schedulerCallback()");
    kt::TaskQueue::instance().serve();
    if (traces_(Traces::Callbacks)) trace("clear_pending_async_callbacks()");
    serviceTime_ = kNever;
    serviceEnded_.notify();
    if (stop_->pending) wakeUp_->raise();  // a task has requested a stop
  }
}

}  // namespace scx
