// An example to copy: offers a function, a register and an event to scripts, and prints at the end how many
// instructions the processors have run.
//
//   counter = "plugin.counter"
//   sorel.call(counter, "counter_add", amount=3)
#include <iostream>
#include <optional>

#include "debug/sorel/services/register_events.h"
#include "debug/sorel/simulation_access.h"
#include "plugins/plugin.h"

namespace {

using namespace sorel;

struct Counter final : kt::GenericPlugin {
  void attachToSimulation() override {
    instance.emplace(findConnection(&components()), "plugin.counter");
    SorelEventSource& changed = instance->get<SorelInstanceEvent>().addEventSource(
        {.name = "COUNTED", .fieldInfos = {{"COUNT", "uint", 8, "All that was added so far."}}});
    instance->registerFunction(
        "counter_add",
        [this, &changed](const SorelIncomingRequest& request) {
          count += request.getArg<uint64_t>("amount");
          changed.fire(0, kNone, {{"COUNT", count}});
          return SorelValue(count);
        },
        FunctionInfo{.description = "Adds to the count.",
                     .args = {{"amount", {"NumberU64", "How much."}}},
                     .retval = {"NumberU64", "All that was added so far."}});

    auto& resources = instance->get<SorelInstanceResource>();
    resources.beginResourceGroup("Counter", "What the plug-in has counted.");
    auto& total = resources.addRegister("COUNT", 64, "All that was added so far.");
    total.read = [this](auto&, ResourceReadResult& result) { return result.data.push_back(count), E_ok; };
    resources.addField(total, "ODD", 1, "Whether the number is odd.", 0).read =
        [this](auto&, ResourceReadResult& result) { return result.data.push_back(count % 2), E_ok; };

    // This is the last moment at which all components still answer.
    const auto ending = instance->call<EventSourceInfo>(kEngineId, "event_getEventSource",
                                                        {{"name", "SOREL_SIM_PHASE_TERMINATE_ENTER"}});
    instance->registerFunction("ec_SOREL_SIM_PHASE_TERMINATE_ENTER", [this](auto&) {
      std::cout << countInstructions(*instance) << " instructions, counted to " << count << std::endl;
    });
    instance->call(kEngineId, "eventStream_create",
                   {{"evSrcId", ending.evSrcId}, {"ecInstId", instance->info().instId}});
  }

  std::optional<SorelInstance> instance;
  uint64_t count = 0;
};

}  // namespace

extern "C" eslapi::KUInterface* GetKUInterface() {
  static kt::GenericPluginFactory<Counter> factory{"COUNTER", {}};
  return &factory;
}
