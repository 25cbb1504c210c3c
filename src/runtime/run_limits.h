// Ends a run that exceeds the user's limits for CPU time or wall-clock time.
#pragma once

#include <functional>
#include <thread>

namespace scx {

inline constexpr char kRunTimeExceeded[] = "Run time has been exceeded.";
inline constexpr char kCpuTimeExceeded[] = "CPU time has been exceeded.";

/// While it exists, the process gets SIGPROF after `cpuTimeLimit` seconds of CPU time, and SIGALRM after
/// `runTimeLimit` seconds, both again every 10 s. ConsoleControl handles them. Programs that embed the
/// platform can do without one: then a thread calls `stop` instead, once. Negative: no limit.
class RunLimits {
 public:
  RunLimits(double cpuTimeLimit, double runTimeLimit, std::function<void(const char* limit)> stop = {});
  ~RunLimits();
  RunLimits(const RunLimits&) = delete;

  /// Call this when the run has ended. What is left to do isn't limited. But once the run time limit has
  /// passed, output that nobody reads no longer blocks the process.
  void endRun();

 private:
  std::jthread limitWatcher_, outputWatcher_;
};

}  // namespace scx
