// How code inside the program comes to Sorel: components and plug-ins that offer functions, or call them. A
// device adds its own to those that scripts find at its path. It needs an instance, which must end with it: a
// member `std::optional<sorel::SorelInstance> instance`.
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

/// Puts the size of an instance into the name by which the system links a function. So it refuses a plug-in
/// that was built for another size, whose instances would crash the program.
template <size_t size = sizeof(SorelInstance)>
struct ForInstancesOfSize {};

/// The connection of a simulation: `simulation` is what a plug-in is given, or the interface registry of a
/// component's context. Null when there is none.
SorelConnectionInterface* findConnection(eslapi::KUInterface* simulation, ForInstancesOfSize<> = {});

/// The instructions that all processors have run so far. `contributors` becomes their number.
uint64_t countInstructions(SorelInstance& caller, size_t* contributors = nullptr);

}  // namespace sorel
