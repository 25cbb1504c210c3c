// Ends a run that has used up the host time that the user gave it.
#pragma once

#include <functional>
#include <thread>

namespace scx {

/// Watches the limits on a thread of its own for as long as it lives. A negative limit is none.
class RunLimits {
 public:
  /// `exceeded` is called once, on that thread, with the reason.
  RunLimits(double cpuTimeLimit, double runTimeLimit, std::function<void(const char* reason)> exceeded);

 private:
  std::jthread watcher_;
};

/// The CPU time that the process has used, in seconds.
struct CpuTime {
  double user;
  double system;
};
CpuTime getProcessTimes();

}  // namespace scx
