#include "runtime/run_limits.h"

#include <cstdlib>
#include <ctime>
#include <string>

#include "foundations/stoppable_sleep.h"
#include "runtime/console.h"
#include "runtime/report_handler.h"
#include "runtime/stuck_output.h"

namespace scx {
namespace {

constexpr Trace trace("SimulationEngine");

/// Returns the limit that was exceeded, or null if the thread should stop. A negative limit means none.
const char* awaitLimit(double cpuTimeLimit, double runTimeLimit, std::stop_token stop) {
  const auto start = std::chrono::steady_clock::now();
  const std::clock_t startCpu = std::clock();
  while (kt::sleepUnlessStopped(std::chrono::milliseconds(100), stop)) {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    const double cpuTime = double(std::clock() - startCpu) / CLOCKS_PER_SEC;
    if (cpuTimeLimit >= 0 && cpuTime >= cpuTimeLimit) return "CPU time has been exceeded.";
    if (runTimeLimit >= 0 && elapsed.count() >= runTimeLimit) return "Run time has been exceeded.";
  }
  return nullptr;
}

}  // namespace

RunLimits::RunLimits(const RunSettings& settings, std::function<void(const char*)> stop,
                     std::chrono::duration<double> patience) {
  const double cpuTimeLimit = settings.cpuTimeLimit, runTimeLimit = settings.runTimeLimit;
  trace("runThread(): CPU time=%g, Run time=%g", cpuTimeLimit, runTimeLimit);
  if (cpuTimeLimit < 0 && runTimeLimit < 0) return;
  watcher_ = std::jthread([=, this, ownsProcess = settings.ownsProcess](std::stop_token end) {
    const char* const limit = awaitLimit(cpuTimeLimit, runTimeLimit, end);
    if (!limit) return;
    if (!hasEnded_) stop(limit);
    if (!ownsProcess) return;
    const std::string reason = limit + std::string(" ");
    const auto hangWatcher = kt::startOptionalThread([&](std::stop_token noLonger) {
      if (kt::sleepUnlessStopped(patience, noLonger) && !hasEnded_) abandonRun(reason, EXIT_FAILURE);
    });
    releaseStuckWriters(end, reason);
  });
}

}  // namespace scx
