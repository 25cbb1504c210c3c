// Lets threads of simulated time wait for an event.
#pragma once

#include "time/scheduler_access.h"

namespace kt {

struct SchedulerThreadEventControl : Port {
  /// Suspends the calling thread until the next `notify`; earlier ones don't count. Returns false at once if
  /// the caller isn't a thread that can wait.
  SlaveConnector<bool()> wait{this, "wait"};
  SlaveConnector<void()> notify{this, "notify"};
};

class SchedulerThreadEvent final : public ComponentWithSchedulerAccess {
 public:
  static const ComponentType& type();
  explicit SchedulerThreadEvent(const Creation& creation);

 private:
  SchedulerThreadEventControl control;
  std::unique_ptr<v1_scheduler::ThreadSignal> signal_;
};

}  // namespace kt
