#include "runtime/run_limits.h"

#include <sys/time.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <utility>

#include "foundations/stoppable_sleep.h"
#include "runtime/console.h"
#include "runtime/report_handler.h"
#include "runtime/stuck_output.h"

namespace scx {
namespace {

constexpr Trace trace("SimulationEngine");

void arm(__itimer_which timer, double limit) {
  if (limit < 0) return;
  const auto microseconds = static_cast<int64_t>(std::clamp(limit, 1e-6, 1e9) * 1e6);
  const itimerval times{.it_interval = {10, 0},
                        .it_value = {microseconds / 1'000'000, microseconds % 1'000'000}};
  setitimer(timer, &times, nullptr);
}

/// Returns the seconds of run time that were left, or 0 without a limit.
double disarm() {
  const itimerval never{};
  itimerval left;
  setitimer(ITIMER_PROF, &never, nullptr);
  setitimer(ITIMER_REAL, &never, &left);
  return left.it_value.tv_sec + left.it_value.tv_usec / 1e6;
}

/// Returns a limit that has been exceeded, or null if the thread should stop before.
const char* awaitLimit(double cpuTimeLimit, double runTimeLimit, std::stop_token stop) {
  const auto start = std::chrono::steady_clock::now();
  const std::clock_t startCpu = std::clock();
  while (kt::sleepUnlessStopped(std::chrono::milliseconds(100), stop)) {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    if (cpuTimeLimit >= 0 && double(std::clock() - startCpu) / CLOCKS_PER_SEC >= cpuTimeLimit)
      return kCpuTimeExceeded;
    if (runTimeLimit >= 0 && elapsed.count() >= runTimeLimit) return kRunTimeExceeded;
  }
  return nullptr;
}

}  // namespace

RunLimits::RunLimits(double cpuTimeLimit, double runTimeLimit, std::function<void(const char*)> stop) {
  trace("runThread(): CPU time=%g, Run time=%g", cpuTimeLimit, runTimeLimit);
  if (ConsoleControl::exists()) {
    arm(ITIMER_PROF, cpuTimeLimit);
    arm(ITIMER_REAL, runTimeLimit);
  } else if (cpuTimeLimit >= 0 || runTimeLimit >= 0) {
    limitWatcher_ = kt::startOptionalThread([=, stop = std::move(stop)](std::stop_token end) {
      if (const char* const limit = awaitLimit(cpuTimeLimit, runTimeLimit, end)) stop(limit);
    });
  }
}

RunLimits::~RunLimits() { disarm(); }

void RunLimits::endRun() {
  limitWatcher_ = {};
  const double left = disarm();
  if (left == 0) return;
  outputWatcher_ = kt::startOptionalThread([left](std::stop_token stop) {
    if (kt::sleepUnlessStopped(std::chrono::duration<double>(left), stop)) releaseStuckWriters(stop, "");
  });
}

}  // namespace scx
