#include "runtime/run_limits.h"

#include <sys/time.h>

#include <algorithm>

#include "runtime/report_handler.h"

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

}  // namespace

RunLimits::RunLimits(double cpuTimeLimit, double runTimeLimit) {
  trace("runThread(): CPU time=%g, Run time=%g", cpuTimeLimit, runTimeLimit);
  arm(ITIMER_PROF, cpuTimeLimit);
  arm(ITIMER_REAL, runTimeLimit);
}

RunLimits::~RunLimits() {
  for (const auto timer : {ITIMER_PROF, ITIMER_REAL}) {
    const itimerval never{};
    setitimer(timer, &never, nullptr);
  }
}

}  // namespace scx
