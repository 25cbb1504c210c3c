#include "peripherals/protection/peripheral_protection_controller.h"

#include "bus/interconnect/bus_mapper.h"

const kt::ComponentType& KESTR_PeripheralProtectionController::type() {
  using T = KESTR_PeripheralProtectionController;
  const auto portOfMapper = [](const char* name) {
    return [name](T& t, uint32_t port) -> kt::Port& {
      return t.findPort("bus_mapper" + std::to_string(port) + "." + name);
    };
  };
  static const kt::ComponentType type = [&] {
    kt::ComponentType type{
        .name = "KESTR_PeripheralProtectionController",
        .description = "KESTR Subsystem Peripheral Protection Controller",
        .documentationFile = "src/peripherals/protection/peripheral_protection_controller.h",
        .parameters =
            {{"NONSEC_MASK",
              &T::NONSEC_MASK,
              "0x0000",
              {0, 0xFFFF},
              "16-bit wide mask for security checking of ports: 0 = check, 1 = mask"},
             {"DISABLE_GATING", &T::DISABLE_GATING, false, "Disable Memory gating logic"},
             {"PORTx_ENABLE",
              &T::PORTx_ENABLE,
              kt::Hex{0xFFFF},
              {0, 0xFFFF},
              "Enable (1) or disable (0) port x (where x is between 0-15): enable = 1, disable = 0"}},
        .ports = {kt::ownPort<kt::Value_64>("idau_invalidate_region"),
                  kt::ownPort<kt::ValueState>("cfg_nonsec"),
                  kt::ownPort<kt::ValueState>("cfg_ap"),
                  kt::ownPort<kt::ValueState>("cfg_sec_resp"),
                  {"tqbus_m", kPorts, portOfMapper("tqbus_m")},
                  {"tqbus_s", kPorts, portOfMapper("tqbus_s")},
                  {"ppc_irq", &T::ppc_irq}},
        .wires = {{"idau_invalidate_region", &T::attributionChanged},
                  {"cfg_nonsec", &T::setPorts<&T::nonSecure_>},
                  {"cfg_ap", &T::setPorts<&T::unprivileged_>},
                  {"cfg_sec_resp", &T::setRefusal},
                  {"bus_mapper{0..15}.control", &T::remap},
                  {"cfg_nonsec", [](T& t) { return t.nonSecure_; }},
                  {"cfg_ap", [](T& t) { return t.unprivileged_; }},
                  {"cfg_sec_resp", [](T& t) { return t.answersWithError_; }}},
        .make = kt::make<T>};
    for (uint32_t port = 0; port < kPorts; ++port) {
      const std::string mapper = "bus_mapper" + std::to_string(port);
      type.children.push_back({mapper, tq::TQBusMapper::modifier()});
      type.wires.push_back({mapper + ".control", [port](T& t) -> kt::Port& { return t.mappers_[port]; }});
    }
    return type;
  }();
  return type;
}

void KESTR_PeripheralProtectionController::onReset(int) {
  nonSecure_ = unprivileged_ = answersWithError_ = 0;
  forgetRoutes(0xFFFF);
}

template <uint32_t KESTR_PeripheralProtectionController::*setting>
void KESTR_PeripheralProtectionController::setPorts(uint32_t value) {
  const uint32_t changed = this->*setting ^ value;
  this->*setting = value;
  forgetRoutes(changed);
}

void KESTR_PeripheralProtectionController::forgetRoutes(uint32_t ports) {
  for (uint32_t port = 0; port < kPorts; ++port) {
    if (ports >> port & 1) mappers_[port].allBusMapChanging();
  }
}

uint32_t KESTR_PeripheralProtectionController::remap(uint32_t port, tq::RemapRequest& request) {
  if (DISABLE_GATING || NONSEC_MASK >> port & 1 || request.attributes.isDebug()) return tq::kPass;
  if (!(PORTx_ENABLE >> port & 1)) return tq::kReadAsZero;
  if (mayPass(port, request.attributes)) return tq::kPass;
  ppc_irq.drive(true);
  return answersWithError_ & 1 ? tq::kBusError : tq::kReadAsZero;
}

bool KESTR_PeripheralProtectionController::mayPass(uint32_t port,
                                                   const tq::TransactionAttributes& access) const {
  const bool isForNonSecure = nonSecure_ >> port & 1;
  if (access.isNonSecure() && access.userFlags & tq::TransactionAttributes::kTargetSecure) return false;
  if (access.isNonSecure() != isForNonSecure) return false;
  return access.isPrivileged() || unprivileged_ >> port & 1;
}
