#include "time/scheduler.h"

#include <cmath>
#include <limits>

namespace kt {
namespace {

// `long double` holds every 64-bit count exactly.
uint64_t nearest(long double value) {
  if (!(value > 0)) return 0;
  constexpr uint64_t largest = std::numeric_limits<uint64_t>::max();
  return value >= static_cast<long double>(largest) ? largest : static_cast<uint64_t>(value + 0.5L);
}

// The number of ticks in a second is an integer, but periods such as 1e-12 aren't exact: round the result.
long double ticksPerSecond(const v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  double period = scheduler.getTickPeriod();
  if (!(period > 0)) return 0;
  return period < 1 ? std::round(1 / period) : 1 / static_cast<long double>(period);
}

}  // namespace

uint64_t timeOfCaller(const v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  const v1_scheduler::SchedulerThread* thread = scheduler.getCurrentThread();
  const auto lead = thread ? thread->getRunnable().getThreadProperty(v1_scheduler::ThreadProperty::LocalTime)
                           : std::nullopt;
  return scheduler.getCurrentTime() + lead.value_or(0);
}

uint64_t secondsToTicks(double seconds, const v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  return nearest(seconds * ticksPerSecond(scheduler));
}

double ticksToSeconds(uint64_t ticks, const v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  return static_cast<double>(ticks) * scheduler.getTickPeriod();
}

uint64_t ticksToCycles(uint64_t ticks, double frequency,
                       const v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  long double rate = ticksPerSecond(scheduler);
  return rate > 0 ? nearest(ticks * static_cast<long double>(frequency) / rate) : 0;
}

uint64_t cyclesToTicks(uint64_t cycles, double frequency,
                       const v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  return frequency > 0 ? nearest(cycles * ticksPerSecond(scheduler) / frequency) : 0;
}

}  // namespace kt
