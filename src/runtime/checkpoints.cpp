#include "runtime/checkpoints.h"

#include "runtime/debug_targets.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

using Operation = std::string (cp::Checkpoint::*)(const cp::Files&);

void forEachObject(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory,
                   Operation operation, const char* failure, const char* verb) {
  const auto perform = [&](cp::Checkpoint& object, const std::string& name, const std::string& title) {
    const std::string errors = (object.*operation)(cp::Files(directory, name));
    if (errors.empty()) return;
    getReportHandler().warning(failure, "%s checkpoint did not %s correctly.\n%s", title.c_str(), verb,
                               errors.c_str());
  };
  for (const DebugTargets::Target& target : targets.all()) {
    const std::string name = target.info.instanceName.str();
    if (auto* object = eslapi::obtain<cp::Checkpoint>(target.debugView))
      perform(*object, name, "Target " + name);
  }
  perform(engine, "SIMULATIONENGINE", "Simulation engine");
}

}  // namespace

std::unique_ptr<cp::Checkpoint> makeEngineCheckpoint(
    kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  const auto serialize = [&scheduler](cp::SerializationInterface& state, const cp::Files&) {
    state.array("scx::Scheduler", 1, [&](size_t) {
      uint64_t quantum = scheduler.getGlobalQuantum(), latency = scheduler.getMinSyncLatency();
      state.field("global_quantum", quantum);
      state.field("min_sync_latency", latency);
      if (state.isSaving()) {
        uint64_t time = scheduler.getCurrentTime();
        state.field("current_simulated_time", time);
      } else {
        scheduler.setGlobalQuantum(quantum);
        scheduler.setMinSyncLatency(latency);
      }
    });
  };
  return std::make_unique<cp::Checkpoint>("scx::SimulationEngine", nullptr, serialize);
}

void saveCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory) {
  forEachObject(targets, engine, directory, &cp::Checkpoint::save, "save command failed", "save");
}

void restoreCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory) {
  forEachObject(targets, engine, directory, &cp::Checkpoint::restore, "restore command failed", "restore");
}

}  // namespace scx
