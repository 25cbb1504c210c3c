#include "debug/sorel/services/execution.h"

namespace sorel {

namespace {

std::string unitOf(const SorelIncomingRequest& request) {
  const auto unit = request.getArg<std::string>("unit");
  if (unit != "instruction" && unit != "cycle")
    fail(E_unit_not_supported, "The unit must be one of instruction or cycle");
  return unit;
}

}  // namespace

SorelInstanceStep::SorelInstanceStep(SorelInstance& instance) : SorelAddOn(instance) {
  instance.registerFunction("step_setup", [this](auto& request) {
    const auto steps = request.template getArg<uint64_t>("steps");
    perform("Failed to set the remaining step count", setRemainingSteps, steps, unitOf(request));
  });
  instance.registerFunction("step_getRemainingSteps", [this](auto& request) {
    uint64_t steps = 0;
    perform("Failed to get the remaining step count", getRemainingSteps, steps, unitOf(request));
    return SorelValue(steps);
  });
  instance.registerFunction("step_getStepCounterValue", [this](auto& request) {
    uint64_t count = 0;
    perform("Failed to get the step count", getStepCounter, count, unitOf(request));
    return SorelValue(count);
  });
}

SorelInstancePerInstanceExecution::SorelInstancePerInstanceExecution(SorelInstance& instance)
    : SorelAddOn(instance) {
  instance.registerFunction("perInstanceExecution_setState", [this](auto& request) {
    perform("Failed to set execution state", setState, request.template getArg<bool>("enable"));
  });
  instance.registerFunction("perInstanceExecution_getState", [this](auto&) {
    bool enabled = false;
    perform("Failed to get execution state", getState, enabled);
    return SorelValue(Members{{"enable", enabled}});
  });
}

SorelInstanceDebuggableState::SorelInstanceDebuggableState(SorelInstance& instance) : SorelAddOn(instance) {
  instance.registerFunction("debuggableState_setRequest", [this](auto& request) {
    perform("Failed to set debuggable-state-request flag", setRequest, request.getArg("request", true));
  });
  instance.registerFunction("debuggableState_getAcknowledge", [this](auto&) {
    bool acknowledged = false;
    perform("Failed to get debuggable-state-acknowledged flag", getAcknowledge, acknowledged);
    return SorelValue(acknowledged);
  });
}

}  // namespace sorel
