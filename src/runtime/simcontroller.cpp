#include "runtime/simcontroller.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <systemc>
#include <utility>
#include <vector>

#include "foundations/tasks.h"
#include "runtime/report_handler.h"
#include "runtime/scheduler/scheduler_mapping.h"

namespace scx {
namespace {

constexpr Trace trace("scx_simcontroller");

std::chrono::milliseconds stopPeriod() {
  const char* text = std::getenv("QN_SCX_STOP_PERIOD");
  return std::chrono::milliseconds(text ? std::max(1, std::atoi(text)) : 20);
}

class scx_simcontroller final : public scx_simcontrol_if {
 public:
  // In SystemC's default mode, a processor paused before its first step would still run for a whole quantum.
  scx_simcontroller() { sc_core::sc_set_stop_mode(sc_core::SC_STOP_IMMEDIATE); }

  kt::v1_scheduler::SchedulerInterfaceForComponents& get_scheduler() override { return scheduler_; }
  scx_report_handler& get_report_handler() override { return reports_; }

  void run() override;
  void stop() override;
  bool is_running() override;
  void shutdown() override;
  void stop_acknowledge(kt::v1_scheduler::SchedulerRunnable& runnable) override;

  void add_callback(scx_simcallback_if& callback) override;
  void remove_callback(scx_simcallback_if& callback) override;

 private:
  enum class Status { Running, Stopped, RunRequested, Shutdown };

  void pause();
  void stopSystemC();
  void notifyAll(void (scx_simcallback_if::*notification)());
  bool has(Status status) {
    std::lock_guard lock(mutex_);
    return status_ == status;
  }

  const std::chrono::milliseconds stopPeriod_ = stopPeriod();
  const bool idles_ = !std::getenv("QN_SCX_DISABLE_IDLE");
  kt::TaskQueue& tasks_ = kt::TaskQueue::instance();
  scx_report_handler reports_;
  scheduler_mapping scheduler_{*this};

  // Also held while the scheduler gets a stop request. Otherwise, the scheduler could serve the request
  // before `isPauseRequested_` is set.
  std::mutex mutex_;
  Status status_ = Status::Running;
  bool systemCStopped_ = false;    // SystemC warns if it is stopped twice
  bool isPauseRequested_ = false;  // by stop(), until the pause begins or run() cancels it
  bool isRunAnnounced_ = false;    // whether the callbacks have heard of the last run()
  std::mutex callbacksMutex_;
  std::vector<scx_simcallback_if*> callbacks_;
};

void scx_simcontroller::run() {
  trace("run()");
  std::lock_guard lock(mutex_);
  isRunAnnounced_ = false;
  if (status_ == Status::Stopped) {
    status_ = Status::RunRequested;
    tasks_.setPausing(false);
    tasks_.wake();
  } else {
    isPauseRequested_ = false;
  }
}

void scx_simcontroller::stop() {
  trace("stop()");
  std::lock_guard lock(mutex_);
  if (status_ == Status::Stopped || status_ == Status::Shutdown) return;
  scheduler_.stopRequest();
  tasks_.setPausing(true);
  isPauseRequested_ = true;
}

bool scx_simcontroller::is_running() {
  // A program that embeds the platform can run it in steps, and load programs or reset the board in between.
  if (tasks_.isSimulationThread() && sc_core::sc_get_status() == sc_core::SC_PAUSED) return false;
  std::lock_guard lock(mutex_);
  return status_ == Status::RunRequested || (status_ == Status::Running && scheduler_.hasStarted());
}

void scx_simcontroller::shutdown() {
  trace("shutdown()");
  {
    std::lock_guard lock(mutex_);
    if (status_ == Status::Shutdown) return;
    if (status_ != Status::Stopped) scheduler_.stopRequest();
    status_ = Status::Shutdown;
    tasks_.wake();
  }
  // If a processor is ahead of the board's clocks, these catch up first: a checkpoint holds both.
  if (tasks_.isSimulationThread() && !scheduler_.isAnyThreadAhead()) stopSystemC();
}

void scx_simcontroller::stop_acknowledge(kt::v1_scheduler::SchedulerRunnable& runnable) {
  trace("stop_acknowledge(runnable=%p)", static_cast<void*>(&runnable));
  std::unique_lock lock(mutex_);
  runnable.clearStopRequest();
  // One pause can serve several requests, for example of a client and of a processor at a breakpoint.
  const bool pauses = std::exchange(isPauseRequested_, false) && status_ == Status::Running;
  tasks_.setPausing(pauses);
  if (pauses) {
    status_ = Status::Stopped;
    lock.unlock();
    trace("stopped");
    pause();
    trace("running");
    lock.lock();
  }
  if (status_ != Status::Shutdown) {
    status_ = Status::Running;
    const bool mustAnnounce = !std::exchange(isRunAnnounced_, true);
    lock.unlock();
    if (mustAnnounce) notifyAll(&scx_simcallback_if::notify_running);
    return;
  }
  lock.unlock();
  trace("shutdown");
  stopSystemC();
  sc_core::wait(sc_core::SC_ZERO_TIME);  // the simulation ends here; this call doesn't return
}

void scx_simcontroller::stopSystemC() {
  // A program that embeds the platform may have stopped SystemC itself.
  const bool hasEnded = sc_core::sc_get_status() == sc_core::SC_END_OF_SIMULATION;
  if (!std::exchange(systemCStopped_, true) && !hasEnded) sc_core::sc_stop();
}

void scx_simcontroller::pause() {
  notifyAll(&scx_simcallback_if::notify_stopped);
  trace("debuggable");
  while (has(Status::Stopped)) {
    const bool resumed = tasks_.serveUntil([this] { return !has(Status::Stopped); },
                                           std::chrono::steady_clock::now() + stopPeriod_);
    if (!resumed && idles_) notifyAll(&scx_simcallback_if::notify_idle);
  }
}

void scx_simcontroller::add_callback(scx_simcallback_if& callback) {
  std::lock_guard lock(callbacksMutex_);
  callbacks_.push_back(&callback);
}

void scx_simcontroller::remove_callback(scx_simcallback_if& callback) {
  std::lock_guard lock(callbacksMutex_);
  std::erase(callbacks_, &callback);
}

// Holds no lock during the calls: a callback may add or remove callbacks, or call the controller.
void scx_simcontroller::notifyAll(void (scx_simcallback_if::*notification)()) {
  std::vector<scx_simcallback_if*> callbacks;
  {
    std::lock_guard lock(callbacksMutex_);
    callbacks = callbacks_;
  }
  for (scx_simcallback_if* callback : callbacks) (callback->*notification)();
}

}  // namespace

std::unique_ptr<scx_simcontrol_if> makeSimController() { return std::make_unique<scx_simcontroller>(); }

}  // namespace scx
