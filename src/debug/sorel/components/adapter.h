// Publishes every component of the platform as a Sorel instance: registers and parameters as resources,
// memory spaces, and trace sources as event sources.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "components/view/simulation.h"
#include "debug/sorel/instance.h"
#include "time/scheduler.h"
#include "trace/system_trace.h"

namespace sorel {

/// The instances, which are named "component." and the component's path. They live as long as this object.
class KUMOSorelAdapterManager {
 public:
  KUMOSorelAdapterManager(SorelConnectionInterface& connection, eslapi::KUMOSimulation& simulation,
                          const kt::KTTraceManager& traces,
                          const kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler);
  /// The target is about to go, and its instance goes with it.
  void withdraw(const eslapi::KUMO& target);

 private:
  struct Entry {
    const eslapi::KUMO* target;  // null when there are only trace sources
    std::unique_ptr<SorelInstance> instance;
  };
  std::vector<Entry> instances_;
};

/// Lets clients save and restore the state of an object that keeps any; `name` stands in the names of its
/// files. `onFailure` hears of what goes wrong, too.
void publishCheckpoint(eslapi::KUInterface& object, const std::string& name, SorelInstance& instance,
                       std::function<void(bool saving, const std::string& reason)> onFailure = {});

}  // namespace sorel
