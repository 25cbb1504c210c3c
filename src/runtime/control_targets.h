// Models that must be told to run, step and stop, and a time limit for their stops.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "framework/interfaces.h"

namespace scx {

class scx_simcontrol_if;

/// Runs, steps and stops the simulation together with the registered models. If a model can't stop at once,
/// the simulation runs on, until another stop() finds all models stopped or a time limit has passed. Without
/// models, this class only calls the controller, and starts no thread. Only the simulation thread may use it.
class ControlTargets {
 public:
  explicit ControlTargets(scx_simcontrol_if& controller);

  void add(kt::ControlTarget& target, const std::string& instance);
  /// Must be called when a target has halted by itself.
  void halted(kt::ControlTarget& target, bool atDebugPoint);

  void run() { runOrStep(nullptr, 0); }
  /// Lets the target take this many steps while everything else runs.
  void step(kt::ControlTarget& target, uint32_t count) { runOrStep(&target, count); }
  void stop();

 private:
  enum class State { Running, AtDebugPoint, Halted };
  struct Entry {
    kt::ControlTarget* target;
    std::string instance;
    State state = State::Running;
  };

  Entry* find(const kt::ControlTarget& target);
  void runOrStep(kt::ControlTarget* stepped, uint32_t count);
  /// Returns false if a target can't stop yet.
  bool stopAll();
  void setState(Entry& entry, State state);
  void startWatch();
  void endWatch();
  void watch(std::stop_token end);

  scx_simcontrol_if& controller_;
  const bool onlyFirstStopWaits_;  // until all targets have stopped
  bool hasStoppedAll_ = false;
  std::chrono::milliseconds stopTimeout_{};

  std::mutex mutex_;  // guards those members below that the watching thread reads
  std::condition_variable_any changed_;
  std::vector<Entry> targets_;
  bool isWatched_ = false;
  std::jthread watcher_;  // last, because it uses the other members
};

}  // namespace scx
