// The ports of the simulation engine through which components run, stop and end the simulation. The engine
// publishes them as "kumoExec" and "simExec".
#pragma once

#include <cstdint>
#include <string>

#include "components/view/records.h"
#include "foundations/tasks.h"
#include "framework/interfaces.h"
#include "framework/port.h"

namespace eslapi {
class KUMO;
}

namespace kt {

/// What a component's debug view needs when a debugger runs, stops or resets the simulation.
struct KUMOExecutionControlProtocolWroughtTool : Port {
  SlaveConnector<eslapi::KUMOReturn_t()> run{this, "run"};
  SlaveConnector<eslapi::KUMOReturn_t(uint64_t cycles)> stepCycle{this, "stepCycle"};
  SlaveConnector<eslapi::KUMOReturn_t()> stop{this, "stop"};
  SlaveConnector<eslapi::KUMOReturn_t(uint32_t level)> reset{this, "reset"};
  SlaveConnector<std::string(const std::string& name)> getSystemProperty{this, "getSystemProperty"};
  SlaveConnector<eslapi::KUMOReturn_t(eslapi::KUMO*, eslapi::KUMOTargetInfo_t*)> getTargetInfo{
      this, "getTargetInfo"};
  SlaveConnector<uint32_t()> getExecMode{this, "getExecMode"};  // a KUMOExecModeNumber_t
  SlaveConnector<void*()> lockSimState{this, "lockSimState"};
  SlaveConnector<void(void*)> releaseSimState{this, "releaseSimState"};
  /// Runs the work on the simulation thread and waits for its end.
  SlaveConnector<eslapi::KUMOReturn_t(Runnable&)> runRunnable{this, "runRunnable"};
  /// Whether a debug call of this thread must be passed to the simulation thread.
  SlaveConnector<bool()> getProxyingOK{this, "getProxyingOK"};

  // The engine calls these for every debug view.
  MasterConnector<void()> callbackModeChangeRun{this, "callbackModeChangeRun"};
  MasterConnector<void()> callbackModeChangeStop{this, "callbackModeChangeStop"};
  MasterConnector<void(uint32_t level)> callbackReset{this, "callbackReset"};
  MasterConnector<void()> callbackKillInterface{this, "callbackKillInterface"};
  MasterConnector<void(const std::string& text)> callbackMessage{this, "callbackMessage"};
};

/// What a model itself can request from the simulation.
struct SimExecutionControlProtocolWrought : Port {
  SlaveConnector<void()> stop{this, "stop"};
  SlaveConnector<void(const std::string& message)> stopAndFatalError{this, "stopAndFatalError"};
  SlaveConnector<void()> simShutdown{this, "simShutdown"};
  SlaveConnector<void(const char* text)> simMessage{this, "simMessage"};
  SlaveConnector<void()> simKilled{this, "simKilled"};
  SlaveConnector<eslapi::KUInterface*()> getGlobalInterface{this, "getGlobalInterface"};
};

}  // namespace kt
