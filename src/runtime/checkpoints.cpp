#include "runtime/checkpoints.h"

#include <filesystem>

#include "bus/fastmem/fast_ram_store.h"
#include "runtime/debug_targets.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

constexpr const char* kEngineName = "SIMULATIONENGINE";

using Operation = std::string (cp::Checkpoint::*)(const cp::Files&);

/// Returns false if an object reported errors.
bool forEachObject(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory,
                   Operation operation, const char* failure, const char* verb) {
  bool good = true;
  const auto perform = [&](cp::Checkpoint& object, const std::string& name, const std::string& title) {
    const std::string errors = (object.*operation)(cp::Files(directory, name));
    if (errors.empty()) return;
    good = false;
    getReportHandler().error(failure, "%s checkpoint did not %s correctly.\n%s", title.c_str(), verb,
                             errors.c_str());
  };
  for (const DebugTargets::Target& target : targets.all()) {
    const std::string name = target.info.instanceName;
    if (auto* object = eslapi::obtain<cp::Checkpoint>(target.debugView))
      perform(*object, name, "Target " + name);
  }
  perform(engine, kEngineName, "Simulation engine");
  return good;
}

}  // namespace

std::unique_ptr<cp::Checkpoint> makeEngineCheckpoint(
    kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler, const RunSettings& settings) {
  const auto serialize = [&scheduler, &settings](cp::SerializationInterface& state, const cp::Files&) {
    state.array("scx::Scheduler", 1, [&](size_t) {
      uint64_t quantum = scheduler.getGlobalQuantum(), latency = scheduler.getMinSyncLatency();
      state.field("global_quantum", quantum);
      state.field("min_sync_latency", latency);
      if (state.isSaving()) {
        uint64_t time = scheduler.getCurrentTime();
        state.field("current_simulated_time", time);
      } else {
        scheduler.setGlobalQuantum(settings.globalQuantum.value_or(quantum));
        scheduler.setMinSyncLatency(settings.minSyncLatency.value_or(latency));
      }
    });
  };
  return std::make_unique<cp::Checkpoint>("scx::SimulationEngine", nullptr, serialize);
}

void saveCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory) {
  auto& report = getReportHandler();
  if (const auto* fastMemory = FastRAM::store(); fastMemory && fastMemory->hasOwnMemory())
    report.warning("save command",
                   "The checkpoint lacks the memory that --fast-ram allocates (line 'A' in its file).\n"
                   "A restored program reads zeros there.");
  constexpr const char* kFailure = "save command failed";
  const auto save = [&](const std::string& folder) -> std::string {
    if (forEachObject(targets, engine, folder, &cp::Checkpoint::save, kFailure, "save")) return "";
    return "An earlier checkpoint there is unchanged.";
  };
  if (const std::string error = cp::saveAllOrNothing(directory, save); !error.empty())
    report.error(kFailure, "The checkpoint did not save correctly in '%s'.\n%s", directory.c_str(),
                 error.c_str());
}

bool restoreCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory) {
  const kt::FileDescriptor reading = cp::lockForReading(directory);
  std::error_code none;
  if (!std::filesystem::exists(cp::Files(directory, kEngineName).path("root"), none)) {
    getReportHandler().error("restore command failed", "There is no readable checkpoint in '%s'.",
                             directory.c_str());
    return false;
  }
  return forEachObject(targets, engine, directory, &cp::Checkpoint::restore, "restore command failed",
                       "restore");
}

}  // namespace scx
