// Ends a run that exceeds the user's limits for CPU time or wall-clock time.
#pragma once

#include <thread>

namespace scx {

/// While it exists, the process gets SIGPROF after `cpuTimeLimit` seconds of CPU time, and SIGALRM after
/// `runTimeLimit` seconds, both again every 10 s. ConsoleControl handles them. Negative: no limit.
class RunLimits {
 public:
  RunLimits(double cpuTimeLimit, double runTimeLimit);
  ~RunLimits();
  RunLimits(const RunLimits&) = delete;

  /// Call this when the run has ended. What is left to do isn't limited. But once the run time limit has
  /// passed, output that nobody reads no longer blocks the process.
  void endRun();

 private:
  std::jthread outputWatcher_;
};

}  // namespace scx
