// How a component gets at simulated time.
#pragma once

#include <string>

#include "components/component_type.h"
#include "time/scheduler.h"

namespace kt {

/// The scheduler of the simulation that a component lives in. Without one a message says what is missing, and
/// the answer is a scheduler whose time stands still.
v1_scheduler::SchedulerInterfaceForComponents& getSchedulerInterface(SimulationContext* context,
                                                                     const char* caller,
                                                                     const std::string& instance);

/// Base of components that need the scheduler from the start.
class ComponentWithSchedulerAccess : public WroughtComponent {
 public:
  explicit ComponentWithSchedulerAccess(const Creation& creation);

 protected:
  v1_scheduler::SchedulerInterfaceForComponents& scheduler_;
};

}  // namespace kt
