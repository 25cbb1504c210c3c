// The engine's ports "kumoExec" and "simExec". Components use them to run, stop and end the simulation, and
// are told when it runs, stops or is reset.
#pragma once

#include <string>

#include "components/view/execution_control.h"
#include "framework/component.h"

namespace scx {

class SimulationEngine;

class ExecutionPorts {
 public:
  ExecutionPorts(SimulationEngine& engine, const std::string& name);

  /// The engine as components see it.
  kt::Component& component() { return component_; }

  void notifyRunning();
  void notifyStopped();
  void notifyReset();

  /// Stops the simulation as a debugger would.
  void stop();
  /// Asks the debuggers to end the simulation, or ends it if there are none.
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
