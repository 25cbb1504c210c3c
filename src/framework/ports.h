// The port protocols that any component may use. Those that carry bus traffic are in bus/ports.h. Behaviours
// connect by name, so ports of different protocols can be connected if they share behaviours.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>

#include "framework/interfaces.h"
#include "framework/params.h"
#include "framework/port.h"

namespace cp {
class SerializationInterface;
}

namespace kt {

namespace v1_scheduler {
class FrequencySource;
}

/// A wire. State 0 asserts it: think of every signal as active low. It has no direction: two outputs at one
/// input are a single wire, where each change reaches everything, and the last one counts. Combine them with
/// an OrGate instead.
struct Signal : Port {
  enum class State : uint32_t { Set = 0, Clear = 1 };

  Signal();
  ~Signal() override;
  /// Drives the wire: true asserts it.
  void drive(bool active) { setValue(active ? State::Set : State::Clear); }

  PeerConnector<void(State)> setValue{this, "setValue"};

 protected:
  explicit Signal(std::string_view protocolId);
};

/// A wire whose state can be read.
struct StateSignal : Signal {
  StateSignal();
  ~StateSignal() override;
  PeerConnector<State()> getValue{this, "getValue"};
};

/// A number that is sent when it changes.
template <class T>
struct ValuePort : Port {
  ValuePort();
  ~ValuePort() override;
  PeerConnector<void(T)> setValue{this, "setValue"};
};
using Value = ValuePort<uint32_t>;
using Value_64 = ValuePort<uint64_t>;

/// A number that can also be read.
template <class T>
struct ValueStatePort : ValuePort<T> {
  PeerConnector<T()> getValue{this, "getValue"};
};
using ValueState = ValueStatePort<uint32_t>;
using ValueState_64 = ValueStatePort<uint64_t>;

/// A clock line. The source implements the getters, the consumer `setClock`: null if the clock goes away.
struct ClockSignal : Port {
  ClockSignal();
  ~ClockSignal() override;
  PeerConnector<double()> rateInHz{this, "rateInHz"};
  PeerConnector<uint64_t()> currentTicks{this, "currentTicks"};
  PeerConnector<v1_scheduler::FrequencySource*()> getClock{this, "getClock"};
  PeerConnector<void(v1_scheduler::FrequencySource*)> setClock{this, "setClock"};
};

/// Sets the ratio of a clock divider: multiply by the first, divide by the second.
struct ClockRateControl : Port {
  PeerConnector<void(uint32_t, uint32_t)> set{this, "set"};
  PeerConnector<void(uint64_t, uint64_t)> set64{this, "set64"};
};

/// Drives a clock timer with counts of T.
template <class T>
struct TimerControlPort : Port {
  SlaveConnector<void()> cancel{this, "cancel"};
  SlaveConnector<void(T)> set{this, "set"};
  SlaveConnector<bool()> isSet{this, "isSet"};
  SlaveConnector<T()> remaining{this, "remaining"};  // 0 if it is due, even if its owner hasn't heard it yet
};
using TimerControl = TimerControlPort<uint32_t>;
using TimerControl64 = TimerControlPort<uint64_t>;

/// Reports that a clock timer has expired. The result is the next count to start it with, or 0.
template <class T>
struct TimerCallbackPort : Port {
  PeerConnector<T()> signal{this, "signal"};
};
using TimerCallback = TimerCallbackPort<uint32_t>;
using TimerCallback64 = TimerCallbackPort<uint64_t>;

/// What a processor reports about its progress.
struct InstructionCount : Port {
  MasterConnector<uint64_t()> getValue{this, "getValue"};
  MasterConnector<uint32_t()> getRunState{this, "getRunState"};
};

/// The handshake between a power controller and what it powers.
struct PChannel : Port {
  enum class presp_t : uint32_t { Accept = 0, Deny = 1 };

  PChannel();
  ~PChannel() override;
  SlaveConnector<presp_t(uint32_t)> prequest{this, "prequest"};
  MasterConnector<void(uint32_t)> pactive{this, "pactive"};
};

/// A serial line: characters, and the modem signals as bits.
struct SerialData : Port {
  static constexpr uint16_t kNoCharacter = 0x1000;  // what `dataReceive` returns if there is none

  PeerConnector<void(uint16_t)> dataTransmit{this, "dataTransmit"};
  PeerConnector<uint16_t()> dataReceive{this, "dataReceive"};
  PeerConnector<void(uint8_t)> signalsSet{this, "signalsSet"};
  PeerConnector<uint8_t()> signalsGet{this, "signalsGet"};
};

/// From the destination address to the end of the data, without a check sequence. The sender owns the bytes.
struct EthernetFrame {
  std::span<const uint8_t> bytes;
};

/// Frames between an Ethernet controller (the master) and the host. A frame is only valid during the call.
struct VirtualEthernet : Port {
  SlaveConnector<void(EthernetFrame*)> sendToSlave{this, "sendToSlave"};
  MasterConnector<void(EthernetFrame*)> sendToMaster{this, "sendToMaster"};
};

/// The map of a bus decoder. Mappings return the port through which accesses to the range leave. Ends are
/// inclusive, and the newest range wins.
struct AddressMapControl : Port {
  AddressMapControl();
  ~AddressMapControl() override;
  SlaveConnector<Port*(uint64_t first, uint64_t last, uint64_t targetFirst, uint64_t targetLast)> mapRange{
      this, "mapRange"};
  SlaveConnector<Port*()> mapDefault{this, "mapDefault"};
  SlaveConnector<void(Port*)> unmapRange{this, "unmapRange"};
};

/// The debug interfaces of components by instance path.
using KUMOMap = std::map<std::string, eslapi::KUInterface*>;

/// Every component publishes one under "$control". The component implements the slave behaviours and calls
/// the master ones.
struct KTControlProtocol : Port {
  KTControlProtocol();
  ~KTControlProtocol() override;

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
