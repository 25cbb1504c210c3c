// How components get access to the scheduler.
#pragma once

#include <string>

#include "components/component_type.h"
#include "time/scheduler.h"

namespace kt {

/// The scheduler of a component's simulation. If there is none, prints what is missing and returns a
/// scheduler whose time stands still.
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
