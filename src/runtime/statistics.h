// The summary of a run: simulated time, host time, and the speed of every processor.
#pragma once

#include <chrono>
#include <string>

#include "runtime/debug_targets.h"
#include "runtime/run_limits.h"

namespace scx {

/// Measures from its creation on.
class Statistics {
 public:
  /// The summary as text. The processors must still be there.
  std::string summary(const std::string& simulationName, double simulatedSeconds,
                      const DebugTargets& targets) const;

 private:
  const CpuTime cpuStart_ = getProcessTimes();
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace scx
