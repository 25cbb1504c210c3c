// Every timer of the simulation, behind a single SystemC event.
#pragma once

#include <set>
#include <string>
#include <systemc>

#include "components/scheduler.h"
#include "runtime/scheduler/support.h"

namespace scx {

/// Timers that expire at one time do so in the order in which they were set.
class TimerQueue {
 public:
  /// Tells how far the calling thread runs ahead of simulated time; timers set by it expire that much later.
  using LocalTime = std::function<uint64_t()>;

  TimerQueue(const SchedulerTraces& traces, LocalTime localTime);

  std::unique_ptr<kt::v1_scheduler::Timer> create(const std::string& name,
                                                  kt::v1_scheduler::TimerCallback callback);

 private:
  class QueuedTimer;
  struct Sooner {
    bool operator()(const QueuedTimer* a, const QueuedTimer* b) const;
  };
  using Pending = std::set<QueuedTimer*, Sooner>;

  void expire();
  void notifyFirst();

  const SchedulerTraces& traces_;
  const LocalTime localTime_;
  Pending pending_;
  uint64_t settings_ = 0;  // counts them, for the order among equal times
  bool expiring_ = false;
  sc_core::sc_event event_;
  uint64_t eventTime_ = 0;
  bool eventSet_ = false;
};

}  // namespace scx
