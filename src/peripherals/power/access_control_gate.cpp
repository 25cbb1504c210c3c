#include "peripherals/power/access_control_gate.h"

const kt::ComponentType& KESTR_AccessControlGate::type() {
  using Self = KESTR_AccessControlGate;
  static const kt::ComponentType type = describe(
      {.name = "KESTR_AccessControlGate",
       .description = "KESTR Subsystem Access Control Gate",
       .kind = "Other",
       .parameters =
           {{"enabled", &Self::enabled, true,
             "Enable the ACG. If disabled, will let all transactions through without side effects."}},
       .ports = {{"wake_request", &Self::wake_request},
                 {"master_wake_request", &Self::master_wake_request},
                 kt::ownPort<kt::Value>("master_ppuhwstat"),
                 kt::ownPort<kt::Value>("slave_ppuhwstat"),
                 kt::ownPort<kt::Signal>("ext_gate")},
       .wires = {{"master_ppuhwstat", &Self::masterPower},
                 {"slave_ppuhwstat", &Self::slavePower},
                 {"ext_gate", &Self::close}},
       .make = kt::make<Self>});
  return type;
}

uint32_t KESTR_AccessControlGate::remap(tq::RemapRequest& request) {
  if (!enabled || request.attributes.isDebug()) return tq::kPass;
  if (closed_) return tq::kBusError;
  if (masterOn_ && slaveOn_) return tq::kPass;
  requestPower(true);
  return tq::kBusError;
}

void KESTR_AccessControlGate::onReset(int) {
  masterOn_ = slaveOn_ = true;
  forgetRoutes();
  requestPower(false);
}

void KESTR_AccessControlGate::requestPower(bool on) {
  wake_request.drive(on);
  master_wake_request.drive(on);
}

void KESTR_AccessControlGate::close(kt::Signal::State state) {
  const bool closes = state == kt::Signal::State::Set;
  if (std::exchange(closed_, closes) != closes && enabled) forgetRoutes();
}

void KESTR_AccessControlGate::powerChanged(bool& isOn, uint32_t status) {
  // In units of version 0.8. The board's are later, but no traffic depends on them.
  constexpr uint32_t kOn = 0x40;
  const bool turnsOn = (status & 0xFFFF) == kOn;
  if (std::exchange(isOn, turnsOn) == turnsOn || !enabled) return;
  forgetRoutes();
  if (masterOn_ && slaveOn_) requestPower(false);
}
