// The summary of a run: simulated time, host time, and the speed of every processor.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <string>

#include "runtime/debug_targets.h"

namespace scx {

/// The CPU time that the process has used, in seconds.
struct CpuTime {
  double user;
  double system;
};
CpuTime getProcessTimes();

/// Measures from its creation. The processors must still exist when summary() is called.
class Statistics {
 public:
  explicit Statistics(const DebugTargets& targets) : targets_(targets) {}

  std::string summary(const std::string& simulationName, double simulatedSeconds) const;

 private:
  std::map<std::string, uint64_t> countInstructions() const;  // by instance

  const DebugTargets& targets_;
  const std::map<std::string, uint64_t> countsBefore_ = countInstructions();  // not 0 in a restored run
  const CpuTime cpuStart_ = getProcessTimes();
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace scx
