#include "runtime/control_targets.h"

#include <algorithm>
#include <cstdlib>

#include "runtime/report_handler.h"
#include "runtime/simcontroller.h"

namespace scx {
namespace {

constexpr Trace trace("SimulationEngine");

std::chrono::milliseconds stopTimeout() {
  const char* const text = std::getenv("PX_SCX_STOP_TIMEOUT_SEC");
  double seconds = text ? std::strtod(text, nullptr) : 3;
  if (!(seconds >= 1)) {
    trace("initializeStopTimeoutThread():PX_SCX_STOP_TIMEOUT_SEC=%s ignored.Minimum timeout=1", text);
    seconds = 1;
  }
  return std::chrono::milliseconds(static_cast<int64_t>(std::min(seconds, 2e6) * 1000));
}

}  // namespace

ControlTargets::ControlTargets(scx_simcontrol_if& controller)
    : controller_(controller), onlyFirstStopWaits_(std::getenv("PX_SCX_DEBUG_ONE")) {
  trace("Using stop_mode=%s.", onlyFirstStopWaits_ ? "SCX_STOP_ONE_DEBUGGABLE" : "SCX_STOP_ALL_DEBUGGABLE");
}

ControlTargets::Entry* ControlTargets::find(const kt::ControlTarget& target) {
  const auto found = std::ranges::find(targets_, &target, &Entry::target);
  return found == targets_.end() ? nullptr : &*found;
}

void ControlTargets::setState(Entry& entry, State state) {
  const std::lock_guard lock(mutex_);
  entry.state = state;
}

void ControlTargets::add(kt::ControlTarget& target, const std::string& instance) {
  if (find(target)) {
    getReportHandler().warning(instance.c_str(), "control target already registered");
    return;
  }
  trace("registerControlTarget(%p): instanceName='%s'", static_cast<void*>(&target), instance.c_str());
  {
    const std::lock_guard lock(mutex_);
    targets_.push_back({&target, instance});
  }
  if (watcher_.joinable()) return;
  stopTimeout_ = stopTimeout();
  watcher_ = std::jthread([this](std::stop_token end) { watch(end); });
}

void ControlTargets::halted(kt::ControlTarget& target, bool atDebugPoint) {
  Entry* const entry = find(target);
  if (!entry) return;

  trace("controlTargetHalted(%p): instanceName='%s'at_debug = %s", static_cast<void*>(&target),
        entry->instance.c_str(), boolText(atDebugPoint));
  setState(*entry, atDebugPoint ? State::AtDebugPoint : State::Halted);
  if (target.is_debuggable() != atDebugPoint) {
    trace(
        "%s: controlTargetHalted(at_debug=%s) does mot match is_debuggable(), could be a model state machine issue?",
        entry->instance.c_str(), boolText(atDebugPoint));
  }
}

void ControlTargets::runOrStep(kt::ControlTarget* stepped, uint32_t count) {
  for (Entry& entry : targets_) {
    if (!(entry.target == stepped ? entry.target->step(count) : entry.target->run())) continue;
    setState(entry, State::Running);
    trace("broadcastRunOrStep: target(%p,%s') running/stepping", static_cast<void*>(entry.target),
          entry.instance.c_str());
  }
  stepped ? startWatch() : endWatch();  // a step is a run that must end at a debug point
  controller_.run();
}

bool ControlTargets::stopAll() {
  bool haveStopped = true;
  for (Entry& entry : targets_) {
    if (entry.state != State::Running) continue;
    const char* const name = entry.instance.c_str();
    trace("stopAllAtDebug(): calling target (%p:'%s')::debug_stop().", static_cast<void*>(entry.target),
          name);
    if (entry.target->debug_stop()) {
      haveStopped = false;
    } else {
      setState(entry, State::AtDebugPoint);
      trace("stopAllAtDebug(): target (%p:'%s') stopped.", static_cast<void*>(entry.target), name);
    }
  }
  return haveStopped;
}

void ControlTargets::stop() {
  if (!onlyFirstStopWaits_ || !hasStoppedAll_) {
    if (!stopAll()) return startWatch();
    hasStoppedAll_ = true;
  }
  endWatch();
  controller_.stop();
}

// ---- The time limit for a stop

void ControlTargets::startWatch() {
  {
    const std::lock_guard lock(mutex_);
    if (isWatched_) return;
    isWatched_ = true;
  }
  trace("startStopTimer():clear reset_event; set start_event");
  changed_.notify_all();
}

void ControlTargets::endWatch() {
  trace("resetStopTimer():set reset_event");
  {
    const std::lock_guard lock(mutex_);
    isWatched_ = false;
  }
  changed_.notify_all();
}

void ControlTargets::watch(std::stop_token end) {
  trace("threadStopTimeout()");
  std::unique_lock lock(mutex_);
  while (changed_.wait(lock, end, [this] { return isWatched_; })) {
    trace("threadStopTimeout(): TimedWait for reset_event");
    if (changed_.wait_for(lock, end, stopTimeout_, [this] { return !isWatched_; })) {
      trace("threadStopTimeout(): reset_event received; cleared");
      continue;
    }
    if (end.stop_requested()) break;
    isWatched_ = false;
    std::string names;
    for (const Entry& entry : targets_) {
      if (entry.state != State::AtDebugPoint) names += entry.instance + ";";
    }
    lock.unlock();
    getReportHandler().warning("stop at a debug point failed",
                               "Simulation suspended before these target(s) could reach debug point: %s",
                               names.c_str());
    controller_.stop();
    lock.lock();
  }
  trace("Quiting threadStopTimeout.");
}

}  // namespace scx
