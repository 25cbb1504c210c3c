// Lets clients control one instance that runs software: step it, or hold it while the others continue.
#pragma once

#include <functional>
#include <string>

#include "debug/sorel/instance.h"

namespace sorel {

/// Counts steps, and stops after a given number of them. The unit is "instruction" or "cycle". Each function
/// returns an error code.
class SorelInstanceStep final : public SorelAddOn {
 public:
  explicit SorelInstanceStep(SorelInstance& instance);

  std::function<int32_t(uint64_t steps, const std::string& unit)> setRemainingSteps;
  std::function<int32_t(uint64_t& steps, const std::string& unit)> getRemainingSteps;
  std::function<int32_t(uint64_t& count, const std::string& unit)> getStepCounter;
};

/// Controls whether the instance takes part in the simulation.
class SorelInstancePerInstanceExecution final : public SorelAddOn {
 public:
  explicit SorelInstancePerInstanceExecution(SorelInstance& instance);

  std::function<int32_t(bool enable)> setState;
  std::function<int32_t(bool& enabled)> getState;
};

/// Holds the instance in a state that is consistent for debuggers.
class SorelInstanceDebuggableState final : public SorelAddOn {
 public:
  explicit SorelInstanceDebuggableState(SorelInstance& instance);

  std::function<int32_t(bool request)> setRequest;
  std::function<int32_t(bool& acknowledged)> getAcknowledge;
};

}  // namespace sorel
