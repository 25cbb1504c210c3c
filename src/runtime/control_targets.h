// Models that have to be driven by themselves, and the watch over their stops.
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

/// Runs, steps and stops the simulation together with the models that have registered. A stop that one of
/// them can't serve at once waits for its debug point, but not for long. Without such models a stop is the
/// controller's, and there is no thread. All of it is for the simulation thread.
class ControlTargets {
 public:
  explicit ControlTargets(scx_simcontrol_if& controller);

  void add(kt::ControlTarget& target, const std::string& instance);
  /// A target has halted by itself.
  void halted(kt::ControlTarget& target, bool atDebugPoint);

  void run() { runOrStep(nullptr, 0); }
  /// The target takes so many steps while everything else runs.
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
  /// False when one of them can't stop yet.
  bool stopAll();
  void setState(Entry& entry, State state);
  void startWatch();
  void endWatch();
  void watch(std::stop_token end);

  scx_simcontrol_if& controller_;
  const bool stopsOne_;  // after the first stop of all
  bool hasStoppedAll_ = false;
  std::chrono::milliseconds patience_{};

  std::mutex mutex_;  // guards what follows, as far as the watching thread reads it
  std::condition_variable_any changed_;
  std::vector<Entry> targets_;
  bool isWatched_ = false;
  std::jthread watcher_;  // last: it uses all the others
};

}  // namespace scx
