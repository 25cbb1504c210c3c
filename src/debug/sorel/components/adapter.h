// Publishes every component of the platform as a Sorel instance: registers and parameters as resources,
// memory spaces, and trace sources as event sources.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "components/view/simulation.h"
#include "debug/sorel/instance.h"
#include "time/scheduler.h"
#include "trace/system_trace.h"

namespace sorel {

/// Owns the instances. Their names are "component." and the component's path.
class KUMOSorelAdapterManager {
 public:
  KUMOSorelAdapterManager(SorelConnectionInterface& connection, eslapi::KUMOSimulation& simulation,
                          const kt::KTTraceManager& traces,
                          const kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler);
  /// Removes the instance of a target that is about to be destroyed.
  void withdraw(uint32_t targetId);

 private:
  struct Entry {
    std::optional<uint32_t> targetId;  // none if the component only has trace sources
    std::unique_ptr<SorelInstance> instance;
  };
  std::vector<Entry> instances_;
};

/// Lets clients save and restore the state of an object, if it supports checkpoints. `name` is a part of the
/// names of its files. `onFailure` also gets the reason if something fails.
void publishCheckpoint(eslapi::KUInterface& object, const std::string& name, SorelInstance& instance,
                       std::function<void(bool saving, const std::string& reason)> onFailure = {});

}  // namespace sorel
