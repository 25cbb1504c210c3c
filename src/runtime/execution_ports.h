// The engine's ports "kumoExec" and "simExec": through them components run, stop and end the simulation, and
// hear what becomes of it.
#pragma once

#include <string>

#include "components/view/execution_control.h"
#include "framework/component.h"

namespace scx {

class SimulationEngine;

class ExecutionPorts {
 public:
  ExecutionPorts(SimulationEngine& engine, const std::string& name);

  /// As components see the engine.
  kt::Component& component() { return component_; }

  void tellRunning();
  void tellStopped();
  void tellReset();

  /// As a debugger would stop the simulation.
  void stop();
  /// Asks whoever controls the simulation to end it, or does so itself when there is nobody.
  void simShutdown();

 private:
  void bindKumoExec();
  void bindSimExec();
  eslapi::KUMOReturn_t reset(uint32_t level);
  eslapi::KUMOReturn_t runRunnable(kt::Runnable& runnable);
  eslapi::KUMOReturn_t getTargetInfo(const eslapi::KUMO* debugView, eslapi::KUMOTargetInfo_t* info);
  void simMessage(const char* text);
  void simKilled();

  SimulationEngine& engine_;
  kt::Component component_;
  kt::KUMOExecutionControlProtocolWroughtTool kumoExec_;
  kt::SimExecutionControlProtocolWrought simExec_;
};

}  // namespace scx
