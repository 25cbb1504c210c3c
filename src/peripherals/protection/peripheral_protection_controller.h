// Decides which accesses may reach the peripherals behind sixteen bus ports.
#pragma once

#include <array>
#include <cstdint>

#include "bus/interconnect/remap_request.h"
#include "bus/ports.h"
#include "components/component_type.h"
#include "framework/ports.h"

/// For each port, the subsystem's secure software sets whether it belongs to the secure or to the non-secure
/// world, and whether unprivileged code may use it. A refused access raises the interrupt.
class KESTR_PeripheralProtectionController final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kPorts = 16;

  void onReset(int level) override;

  uint32_t remap(uint32_t port, tq::RemapRequest& request);
  bool mayPass(uint32_t port, const tq::TransactionAttributes& access) const;
  template <uint32_t KESTR_PeripheralProtectionController::*setting>
  void setPorts(uint32_t value);
  void setRefusal(uint32_t value) { answersWithError_ = value; }
  void forgetRoutes(uint32_t ports);
  void attributionChanged(uint64_t) { forgetRoutes(0xFFFF); }

  uint32_t NONSEC_MASK = 0;
  bool DISABLE_GATING = false;
  uint32_t PORTx_ENABLE = 0;

  kt::StateSignal ppc_irq;

  std::array<tq::TQBusMapperControl, kPorts> mappers_;
  // A bit for each port.
  uint32_t nonSecure_ = 0;
  uint32_t unprivileged_ = 0;
  uint32_t answersWithError_ = 0;  // bit 0: refused accesses end in a bus error, not as reads of zero
};
