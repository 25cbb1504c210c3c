// Publishes every component of the platform as a Sorel instance: registers and parameters as resources,
// memory spaces, and trace sources as event sources.
#pragma once

#include <memory>
#include <vector>

#include "components/debug_simulation.h"
#include "components/scheduler.h"
#include "debug/sorel/instance.h"
#include "trace/system_trace.h"

namespace sorel {

/// The instances, which are named "component." and the component's path. They live as long as this object.
class KUMOSorelAdapterManager {
 public:
  KUMOSorelAdapterManager(SorelConnectionInterface& connection, eslapi::KUMOSimulation& simulation,
                          const kt::KTTraceManager& traces,
                          const kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler);

 private:
  std::vector<std::unique_ptr<SorelInstance>> instances_;
};

}  // namespace sorel
