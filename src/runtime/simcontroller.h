// Decides whether the simulation runs or is paused. It is the one object that blocks the simulation thread.
#pragma once

#include <memory>

#include "time/scheduler.h"

namespace scx {

class scx_report_handler;

/// What the controller tells the engine, always on the simulation thread.
class scx_simcallback_if {
 public:
  virtual ~scx_simcallback_if() = default;
  virtual void notify_running() {}
  virtual void notify_stopped() {}
  /// Comes again and again while the simulation is paused.
  virtual void notify_idle() {}
};

/// run(), stop(), shutdown() and is_running() may be called from any thread. A paused simulation serves the
/// tasks that other threads bring (framework/tasks.h).
class scx_simcontrol_if {
 public:
  virtual ~scx_simcontrol_if() = default;

  virtual kt::v1_scheduler::SchedulerInterfaceForComponents& get_scheduler() = 0;
  virtual scx_report_handler& get_report_handler() = 0;

  /// Ends a pause; before the pause has begun, it won't begin.
  virtual void run() = 0;
  /// Pauses the simulation at the next safe point.
  virtual void stop() = 0;
  /// Also when it has been asked to leave a pause: whoever waits for the next one mustn't take this for it.
  virtual bool is_running() = 0;
  /// Ends the simulation for good, at the next safe point.
  virtual void shutdown() = 0;
  /// The scheduler has reached a safe point for a requested stop; returns when the simulation is to go on.
  virtual void stop_acknowledge(kt::v1_scheduler::SchedulerRunnable& runnable) = 0;

  /// Callbacks are told in the order in which they were added.
  virtual void add_callback(scx_simcallback_if& callback) = 0;
  virtual void remove_callback(scx_simcallback_if& callback) = 0;
};

/// Makes the controller together with the scheduler and the report handler, before SystemC's elaboration
/// ends. It must live until the simulation is over and everything made by the scheduler is gone; there is one
/// at a time.
std::unique_ptr<scx_simcontrol_if> makeSimController();

}  // namespace scx
