// The port through which a component is led through its life and heard.
#pragma once

#include <map>
#include <string>

#include "framework/interfaces.h"
#include "framework/params.h"
#include "framework/port.h"

namespace cp {
class SerializationInterface;
}

namespace kt {

/// The debug interfaces of components by instance path.
using KUMOMap = std::map<std::string, eslapi::KUInterface*>;

/// Every component publishes one under "$control". The component implements the slave behaviours and calls
/// the master ones.
struct KTControlProtocol : Port {
  KTControlProtocol() : Port("ZURN::Builtin.ControlProtocol") {}

  SlaveConnector<void(const Params&)> configure{this, "configure"};
  SlaveConnector<void()> init{this, "init"};
  SlaveConnector<void()> interconnect{this, "interconnect"};
  SlaveConnector<void(int level)> reset{this, "reset"};
  SlaveConnector<void(const std::string& file)> loadApplicationFile{this, "loadApplicationFile"};
  SlaveConnector<void(const char*, cp::SerializationInterface*)> serializeState{this, "serializeState"};
  SlaveConnector<void()> interrupt{this, "interrupt"};
  SlaveConnector<void()> disconnect{this, "disconnect"};
  SlaveConnector<void()> terminate{this, "terminate"};
  SlaveConnector<void(KUMOMap&, const std::string& prefix)> populateKUMOMap{this, "populateKUMOMap"};
  SlaveConnector<void()> step{this, "step"};
  SlaveConnector<std::string(const std::string& name)> getProperty{this, "getProperty"};
  SlaveConnector<std::string(const std::string& command)> bypass{this, "bypass"};
  MasterConnector<std::string(const std::string& command)> callSimEngine{this, "callSimEngine"};
  SlaveConnector<void()> run{this, "run"};
  SlaveConnector<void()> stop{this, "stop"};
  PeerConnector<void()> idle{this, "idle"};
  MasterConnector<void()> quit{this, "quit"};
  SlaveConnector<void(scx::SimulationEngine*)> setSimulationEngine{this, "setSimulationEngine"};
  MasterConnector<void(const std::string& text, int level)> message{this, "message"};
  SlaveConnector<void(const std::string&, const std::string&, const std::string&)> setParameterAttribute{
      this, "setParameterAttribute"};
};

}  // namespace kt
