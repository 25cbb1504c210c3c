#include "time/scheduler_access.h"

#include <cstdio>

#include "time/manual_scheduler.h"

namespace kt {

v1_scheduler::SchedulerInterfaceForComponents& getSchedulerInterface(SimulationContext* context,
                                                                     const char* caller,
                                                                     const std::string& instance) {
  auto* interfaces = context ? context->getGlobalInterface() : nullptr;
  auto* components = eslapi::obtain<ComponentRegistry>(interfaces);
  auto* component = components ? components->getComponent("scheduler") : nullptr;
  auto* scheduler = eslapi::obtain<v1_scheduler::SchedulerInterfaceForComponents>(component);
  if (scheduler) return *scheduler;

  const char* missing = !context      ? "simulation context may not be NULL"
                        : !interfaces ? "global interface registry not available"
                        : !components ? "global component registry not available"
                        : !component  ? "global 'scheduler' component not available"
                                      : "SchedulerInterfaceForComponents not available";
  std::printf("Fatal internal error: %s(instance=%s): %s!\n", caller, instance.c_str(), missing);
  static ManualScheduler standingStill;
  return standingStill;
}

ComponentWithSchedulerAccess::ComponentWithSchedulerAccess(const Creation& creation)
    : WroughtComponent(creation),
      scheduler_(getSchedulerInterface(
          creation.context, "ComponentWithSchedulerAccess::ComponentWithSchedulerAccess", getName())) {}

}  // namespace kt
