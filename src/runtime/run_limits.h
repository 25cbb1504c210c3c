// Ends a run that exceeds the user's limits for CPU time or wall-clock time.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

#include "runtime/run_settings.h"

namespace scx {

/// Calls `stop`, on a thread of its own, when a limit of the settings is exceeded. If the run owns the
/// process, output that nobody reads no longer blocks it from then on. And if the run still hasn't ended
/// after `patience`, it hangs, and the process ends at once.
class RunLimits {
 public:
  RunLimits(const RunSettings& settings, std::function<void(const char* limit)> stop,
            std::chrono::duration<double> patience = std::chrono::seconds(10));

  /// Call this when the run has ended. Saving its results isn't limited.
  void endRun() { hasEnded_ = true; }

 private:
  std::atomic<bool> hasEnded_ = false;
  std::jthread watcher_;
};

}  // namespace scx
