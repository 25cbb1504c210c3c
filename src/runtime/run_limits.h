// Ends a run that has used up the host time that the user gave it.
#pragma once

#include <thread>

namespace scx {

/// While it lives, the process gets SIGPROF when it has used so many seconds of CPU time, and SIGALRM when so
/// many have passed; again every 10 s, should it still run. A negative limit is none. ConsoleControl hears
/// it.
class RunLimits {
 public:
  RunLimits(double cpuTimeLimit, double runTimeLimit);
  ~RunLimits();
  RunLimits(const RunLimits&) = delete;

  /// The run has ended, and what is left to do may take its time. Only for readers who read nothing it waits
  /// no longer than the limit says.
  void endRun();

 private:
  std::jthread patience_;
};

}  // namespace scx
