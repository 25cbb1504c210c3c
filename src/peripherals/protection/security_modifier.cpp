#include "peripherals/protection/security_modifier.h"

using tq::TransactionAttributes;

const kt::ComponentType& SecurityModifier::type() {
  static const kt::ComponentType type = describe(
      {.name = "SecurityModifier",
       .kind = "",
       .parameters = {{"behaviour_ns_to_s", &SecurityModifier::behaviour_ns_to_s, 1,
                       "Behaviour for NS transactions to S space : 0:block 1:transmit 2:convert to S"},
                      {"behaviour_s_to_ns", &SecurityModifier::behaviour_s_to_ns, 1,
                       "Behaviour for S transactions to NS space : 0:block 1:transmit 2:convert to NS"}},
       .ports = {{"irq", &SecurityModifier::irq}, kt::ownPort<kt::Signal>("convertToSecure")},
       .wires = {{"convertToSecure", &SecurityModifier::setMasterSecure}},
       .make = kt::make<SecurityModifier>},
      {.mapper = "voreviraduziv"});
  return type;
}

void SecurityModifier::setMasterSecure(kt::Signal::State state) {
  const bool isSecure = state == kt::Signal::State::Set;
  if (isSecure == masterSecure_) return;
  masterSecure_ = isSecure;
  forgetRoutes();
}

uint32_t SecurityModifier::remap(tq::RemapRequest& request) {
  const bool targetSecure = request.attributes.userFlags & TransactionAttributes::kTargetSecure;
  bool isSecure = masterSecure_;
  if (targetSecure != masterSecure_) {
    switch (masterSecure_ ? behaviour_s_to_ns : behaviour_ns_to_s) {
      case 0:
        if (!irq.setValue.isUnbound()) irq.drive(true);
        return tq::kBusError;
      case 2:
        isSecure = targetSecure;
    }
  }
  request.attributes.set(TransactionAttributes::kNonSecure, !isSecure);
  return tq::kPass;
}
