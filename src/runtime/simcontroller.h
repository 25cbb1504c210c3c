// Decides whether the simulation runs, is paused or ends.
#pragma once

#include <memory>

#include "time/scheduler.h"

namespace scx {

class scx_report_handler;

/// How the controller notifies the engine, always on the simulation thread.
class scx_simcallback_if {
 public:
  virtual ~scx_simcallback_if() = default;
  virtual void notify_running() {}
  virtual void notify_stopped() {}
  /// Called again and again while the simulation is paused.
  virtual void notify_idle() {}
};

/// run(), stop(), shutdown() and is_running() may be called from any thread. A paused simulation still runs
/// the tasks of other threads (foundations/tasks.h).
class scx_simcontrol_if {
 public:
  virtual ~scx_simcontrol_if() = default;

  virtual kt::v1_scheduler::SchedulerInterfaceForComponents& get_scheduler() = 0;
  virtual scx_report_handler& get_report_handler() = 0;

  /// Ends a pause, or cancels one that hasn't begun yet.
  virtual void run() = 0;
  /// Pauses the simulation at the next safe point.
  virtual void stop() = 0;
  /// Already true when run() has been called during a pause and the pause hasn't ended yet. Otherwise,
  /// somebody who then waits for the next pause could mistake this one for it.
  virtual bool is_running() = 0;
  /// Ends the simulation for good, at the next safe point.
  virtual void shutdown() = 0;
  /// The scheduler calls this at a safe point for a requested stop. Returns when the simulation continues.
  virtual void stop_acknowledge(kt::v1_scheduler::SchedulerRunnable& runnable) = 0;

  /// Callbacks are called in the order in which they were added.
  virtual void add_callback(scx_simcallback_if& callback) = 0;
  virtual void remove_callback(scx_simcallback_if& callback) = 0;
};

/// Creates the controller with the scheduler and the report handler. This must happen before SystemC's
/// elaboration ends. The controller must exist until the simulation is over and everything that the scheduler
/// has created is gone. There can only be one at a time.
std::unique_ptr<scx_simcontrol_if> makeSimController();

}  // namespace scx
