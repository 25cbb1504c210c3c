#include "runtime/run_limits.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <limits>

#include "framework/stoppable_sleep.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr Trace trace("SimulationEngine");

/// The reason to end the run, or null when it was told to stop watching.
const char* watch(std::stop_token stop, double cpuTimeLimit, double runTimeLimit) {
  trace("runThread(): CPU time=%g, Run time=%g", cpuTimeLimit, runTimeLimit);
  auto cpuTime = [] {
    auto [user, system] = getProcessTimes();
    return user + system;
  };
  const double cpuStart = cpuTime();
  const auto start = Clock::now();
  constexpr double kNever = std::numeric_limits<double>::infinity();
  double wait = 0;
  while (kt::sleepUnlessStopped(Seconds(wait), stop)) {
    const double cpuLeft = cpuTimeLimit < 0 ? kNever : cpuTimeLimit - (cpuTime() - cpuStart);
    const double runLeft = runTimeLimit < 0 ? kNever : runTimeLimit - Seconds(Clock::now() - start).count();
    if (cpuLeft <= 0) return "CPU time has been exceeded.";
    if (runLeft <= 0) return "Run time has been exceeded.";
    // Several threads can use up CPU time faster than the wall clock runs.
    wait = std::clamp(std::min(cpuLeft / 2, runLeft), 0.001, 3600.0);
  }
  return nullptr;
}

/// A run can't end while its thread waits for somebody who doesn't come, such as a reader of its output. Then
/// the process ends without it.
void insist(std::stop_token stop) {
  if (kt::sleepUnlessStopped(std::chrono::seconds(10), stop)) _exit(EXIT_FAILURE);
}

}  // namespace

RunLimits::RunLimits(double cpuTimeLimit, double runTimeLimit,
                     std::function<void(const char* reason)> exceeded) {
  if (cpuTimeLimit < 0 && runTimeLimit < 0) return;
  watcher_ = std::jthread([=, exceeded = std::move(exceeded)](std::stop_token stop) {
    const char* const reason = watch(stop, cpuTimeLimit, runTimeLimit);
    if (!reason) return;
    std::thread(insist, stop).detach();  // to report the reason may take for ever, too
    exceeded(reason);
  });
}

CpuTime getProcessTimes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  auto seconds = [](const timeval& time) { return double(time.tv_sec) + 1e-6 * double(time.tv_usec); };
  return {seconds(usage.ru_utime), seconds(usage.ru_stime)};
}

}  // namespace scx
