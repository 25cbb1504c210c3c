// Gives code inside the program access to Sorel: components and plug-ins that offer functions or call them. A
// device can add functions to those that scripts find at its path. It needs an instance that doesn't outlive
// it: a member `std::optional<sorel::SorelInstance> instance`.
//
//   void Beeper::onInit() {
//     instance.emplace(sorel::findConnection(getContext()->getGlobalInterface()),
//                      "component." + getHierarchicalName());
//     instance->registerFunction(
//         "beeper_play",
//         [this](const sorel::SorelIncomingRequest& request) { start(request.getArg<uint32_t>("ticks")); },
//         sorel::FunctionInfo{"Plays a tone.", {{"ticks", {"NumberU64", "Its length."}}}});
//   }
#pragma once

#include <cstddef>
#include <cstdint>

#include "debug/sorel/instance.h"
#include "framework/interfaces.h"

namespace kt {

class KUSorelInterface : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "kt.KUSorelInterface";
  static constexpr uint32_t revision = 0;
  virtual sorel::SorelConnectionInterface* getSorelConnection() = 0;
};

}  // namespace kt

namespace sorel {

/// The connection of a simulation, or null if it has none. `simulation` is the object that a plug-in is
/// given, or the interface registry of a component's context.
SorelConnectionInterface* findConnection(eslapi::KUInterface* simulation,
                                         kt::ForSizes<sizeof(SorelInstance)> = {});

/// Counts the instructions that all processors have executed, and in `contributors` the processors.
uint64_t countInstructions(SorelInstance& caller, size_t* contributors = nullptr);

}  // namespace sorel
