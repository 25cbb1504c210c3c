// Lets threads of simulated time wait until somebody else has done something.
#pragma once

#include "time/scheduler_access.h"

namespace kt {

struct SchedulerThreadEventControl : Port {
  /// Suspends the calling thread until the next `notify`; one that came before doesn't count. False at once
  /// when the caller is no thread that could wait.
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
