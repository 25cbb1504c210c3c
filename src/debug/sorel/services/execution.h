// How clients steer one instance that runs software: by steps, and by holding it while others go on.
#pragma once

#include <functional>
#include <string>

#include "debug/sorel/instance.h"

namespace sorel {

/// Counts steps and stops after some. The unit is "instruction" or "cycle". Each function answers an error
/// code.
class SorelInstanceStep final : public SorelAddOn {
 public:
  explicit SorelInstanceStep(SorelInstance& instance);

  std::function<int32_t(uint64_t steps, const std::string& unit)> setRemainingSteps;
  std::function<int32_t(uint64_t& steps, const std::string& unit)> getRemainingSteps;
  std::function<int32_t(uint64_t& count, const std::string& unit)> getStepCounter;
};

/// Whether the instance takes part in the simulation.
class SorelInstancePerInstanceExecution final : public SorelAddOn {
 public:
  explicit SorelInstancePerInstanceExecution(SorelInstance& instance);

  std::function<int32_t(bool enable)> setState;
  std::function<int32_t(bool& enabled)> getState;
};

/// Holds the instance where a debugger finds all in order.
class SorelInstanceDebuggableState final : public SorelAddOn {
 public:
  explicit SorelInstanceDebuggableState(SorelInstance& instance);

  std::function<int32_t(bool request)> setRequest;
  std::function<int32_t(bool& acknowledged)> getAcknowledge;
};

}  // namespace sorel
