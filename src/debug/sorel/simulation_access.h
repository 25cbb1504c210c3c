// How code inside the program comes to Sorel: components and plug-ins that offer functions, or call them.
//
//   sorel::SorelInstance instance(sorel::findConnection(simulation), "plugin.counter");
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

/// The connection of a simulation: `simulation` is what a plug-in is given, or the interface registry of a
/// component's context. Null when there is none.
SorelConnectionInterface* findConnection(eslapi::KUInterface* simulation);

/// The instructions that all processors have run so far. `contributors` becomes their number.
uint64_t countInstructions(SorelInstance& caller, size_t* contributors = nullptr);

}  // namespace sorel
