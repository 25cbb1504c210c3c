#include "debug/sorel/components/adapter.h"

#include <map>
#include <utility>

#include "components/checkpoint.h"
#include "debug/sorel/components/parts.h"
#include "debug/sorel/services/simulation.h"
#include "foundations/text.h"

namespace sorel {

namespace {

using namespace eslapi;

/// The first element of the components' paths, if all have the same one.
std::string commonStart(const kt::KTTraceManager& traces) {
  std::string start;
  for (size_t i = 0; i < traces.componentCount(); ++i) {
    const std::string_view path = traces.componentName(i);
    if (i == 0) start = path.substr(0, path.find('.'));
    if (!kt::isSameOrChildName(path, start)) return "";
  }
  return start;
}

bool readTargetInfo(KUMOSimulation& simulation, uint32_t index, KUMOTargetInfo_t& info) {
  uint32_t count = 0;
  return simulation.GetTargetInfos(index, 1, &info, &count) == KUMO_STATUS_OK && count == 1;
}

/// Returns nothing if the target has no such property.
std::optional<std::string> readProperty(KUMO& target, const std::string& name) {
  const std::string command = "GetProperty:" + name;
  char text[1024] = {};
  const auto status =
      target.KUMOXfaceBypass(uint32_t(command.size() + 1), command.c_str(), sizeof text, text);
  return status == KUMO_STATUS_OK ? std::optional<std::string>(text) : std::nullopt;
}

void describeTarget(const KUMOTargetInfo_t& info, SorelInstance& instance) {
  instance.properties["componentName"] = info.targetName.str();
  instance.properties["version"] = info.version.str();
  instance.properties["componentType"] = info.componentType.str();
  instance.properties["description"] = info.description.str();
  instance.properties["executesSoftware"] = uint64_t{info.executesSoftware};
}

void publish(KUMO& target, const std::string& path, const KUMOTargetInfo_t& info, const Scheduler& scheduler,
             SorelInstance& instance) {
  publishRegisters(target, instance);
  publishParameters(target, instance);
  if (info.executesSoftware) publishInstructionCounter(target, instance);
  publishMemorySpaces(target, instance);
  publishBreakpoints(target, scheduler, instance);
  publishCore(target, scheduler, instance);
  publishCheckpoint(target, path, instance);  // the same name as in the engine's checkpoints
  describeTarget(info, instance);
  for (const auto& [property, name] : {std::pair("documentationFile", "documentation_file"),
                                       std::pair("loadfileExtension", "loadfile_extension")}) {
    if (const auto text = readProperty(target, name)) instance.properties[property] = *text;
  }
  if (auto* trace = obtain<kt::ComponentTrace>(&target)) publishTraceSources(*trace, scheduler, instance);
}

}  // namespace

void KUMOSorelAdapterManager::withdraw(uint32_t targetId) {
  std::erase_if(instances_, [targetId](const Entry& entry) { return entry.targetId == targetId; });
}

void publishCheckpoint(KUInterface& object, const std::string& name, SorelInstance& instance,
                       std::function<void(bool saving, const std::string& reason)> onFailure) {
  auto* checkpoint = obtain<cp::Checkpoint>(&object);
  if (!checkpoint) return;
  const auto check = [onFailure = std::move(onFailure)](bool saving, const std::string& reason) {
    if (reason.empty()) return E_ok;
    if (onFailure) onFailure(saving, reason);
    SorelErrorException failure(saving ? E_error_saving_checkpoint : E_error_restoring_checkpoint,
                                saving ? "Failed to save checkpoint" : "Failed to restore checkpoint");
    failure.setReason(reason);
    throw failure;
  };
  auto& service = instance.get<SorelInstanceCheckpoint>();
  service.save = [=](const std::string& directory) {
    const auto save = [&](const std::string& folder) { return checkpoint->save({folder, name}); };
    return check(true, cp::saveAllOrNothing(directory, save));
  };
  service.restore = [=, &events = instance.get<SorelInstanceEvent>()](const std::string& directory) {
    const kt::FileDescriptor reading = cp::lockForReading(directory);
    const std::string reason = checkpoint->restore({directory, name});
    events.notifyStateChanged();
    return check(false, reason);
  };
}

KUMOSorelAdapterManager::KUMOSorelAdapterManager(SorelConnectionInterface& connection,
                                                 KUMOSimulation& simulation, const kt::KTTraceManager& traces,
                                                 const Scheduler& scheduler) {
  // Plug-ins may already have registered instances for components.
  constexpr std::string_view kPrefix = "component";
  SorelInstance client(&connection, "framework.KUMOSorelAdapterManager");
  std::map<std::string, SorelInstance*> known;  // by path; null for instances that are complete
  for (const auto& info :
       client.call<std::vector<InstanceInfo>>(0, "instanceRegistry_getList", {{"prefix", kPrefix}})) {
    known[info.instName.substr(std::min(info.instName.size(), kPrefix.size() + 1))] =
        connection.findLocal(info.instId);
  }
  const auto make = [&](const std::string& path, std::optional<uint32_t> targetId = {}) -> SorelInstance& {
    known[path] = nullptr;
    auto instance = std::make_unique<SorelInstance>(&connection, "component." + path);
    return *instances_.emplace_back(Entry{targetId, std::move(instance)}).instance;
  };
  // Traces have full paths, targets have paths without the platform's name.
  const std::string platform = commonStart(traces);
  KUMOTargetInfo_t info;  // a large record, so all targets share it
  for (uint32_t i = 0; readTargetInfo(simulation, i, info); ++i) {
    KUMO* target = simulation.GetTarget(info.id);
    std::string path = info.instanceName.str();
    if (!platform.empty() && !kt::isSameOrChildName(path, platform)) path = platform + "." + path;
    const auto taken = known.find(path);
    if (!target || (taken != known.end() && (!taken->second || info.executesSoftware))) continue;
    SorelInstance& instance =
        taken == known.end() ? make(path, info.id) : *std::exchange(taken->second, nullptr);
    instance.describe = [&instance, &simulation, &scheduler, target, path, i, id = info.id,
                         before = std::move(instance.describe)] {
      if (before) before();
      KUMOTargetInfo_t info;
      // Targets before this one may have been removed since.
      for (uint32_t at = i + 1; at-- > 0 && !(readTargetInfo(simulation, at, info) && info.id == id);) {
      }
      publish(*target, path, info, scheduler, instance);
    };
  }
  for (size_t i = 0; i < traces.componentCount(); ++i) {
    if (known.contains(traces.componentName(i))) continue;
    kt::ComponentTrace& trace = *traces.componentTraceByIndex(i);
    SorelInstance& instance = make(traces.componentName(i));
    instance.describe = [&instance, &scheduler, &trace] {
      describeTarget({.targetName = trace.targetName(), .version = trace.targetVersion()}, instance);
      publishTraceSources(trace, scheduler, instance);
    };
  }
}

}  // namespace sorel
