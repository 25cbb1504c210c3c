#include "debug/sorel/simulation_access.h"

#include "debug/sorel/services/resources.h"

namespace sorel {

SorelConnectionInterface* findConnection(eslapi::KUInterface* simulation,
                                         kt::ForSizes<sizeof(SorelInstance)>) {
  auto* access = eslapi::obtain<kt::KUSorelInterface>(simulation);
  if (!access) access = kt::ComponentRegistry::obtain<kt::KUSorelInterface>(simulation, "kumoSimulation");
  return access ? access->getSorelConnection() : nullptr;
}

namespace {

bool isInstructionCounter(const ResourceInfo& resource) {
  const auto tag = resource.tags.find("isInstructionCounter");
  return tag != resource.tags.end() && !tag->second.isEmpty();
}

}  // namespace

uint64_t countInstructions(SorelInstance& caller, size_t* contributors) {
  constexpr std::chrono::seconds kPatience{1};  // for clients outside the program, which may be busy
  std::map<uint64_t, Members> questions;
  for (const auto& [instId, name] : caller.call<std::vector<InstanceInfo>>(0, "instanceRegistry_getList"))
    questions[instId].emplace_back("group", "Simulation");
  uint64_t sum = 0;
  size_t count = 0;
  for (const auto& [instId, answer] : caller.callAll("resource_getList", questions, kPatience)) {
    try {
      for (const auto& resource : SorelU64JsonReader(answer.words()).read<std::vector<ResourceInfo>>()) {
        if (!isInstructionCounter(resource)) continue;
        const auto result =
            caller.call<ResourceReadResult>(instId, "resource_read", {{"rscIds", Words{resource.rscId}}});
        if (!result.data.empty() && result.error.empty()) {
          sum += result.data[0];
          ++count;
        }
        break;
      }
    } catch (const SorelErrorException&) {  // it returned something else
    }
  }
  if (contributors) *contributors = count;
  return sum;
}

}  // namespace sorel
