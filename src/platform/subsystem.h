// The embedded subsystem: internal memories, timers, watchdogs, power units and security controllers around
// the processor. Its own address map decides where the processor's main bus leads.
#pragma once

#include <string>

#include "components/component_type.h"
#include "framework/ports.h"

class Subsystem final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  bool cpu0wait;
  bool NSC_CFG_0;
  bool NSC_CFG_1;
  bool DISABLE_GATING;
  bool HAS_CRYPTO;
  bool HAS_NSS;
  uint32_t NUMCPU;
  uint32_t NUMVMBANK;
  uint32_t VM_BANK_SIZE;  // in KiB
  uint32_t QRMPPCEXP_DIS0, QRMPPCEXP_DIS1, QRMPPCEXP_DIS2, QRMPPCEXP_DIS3;
  uint32_t QLTPPCEXP_DIS0, QLTPPCEXP_DIS1, QLTPPCEXP_DIS2, QLTPPCEXP_DIS3;

  kt::Signal po_reset_out, warm_reset_out, warm_reset_pulsed;
  std::array<kt::Signal, 1> po_reset_pulsed;

  void powerOnReset(kt::Signal::State state) { passReset(state, po_reset_out, po_reset_pulsed[0]); }
  void warmReset(kt::Signal::State state) { passReset(state, warm_reset_out, warm_reset_pulsed); }

 private:
  void onBuilt() override;
  /// The processor gets a reset as a pulse, everything else as a level.
  static void passReset(kt::Signal::State state, kt::Signal& level, kt::Signal& pulse);
};

/// The parameter that disables single peripherals behind an expansion protection controller. The board and
/// its subsystem have the same ones.
template <class Owner>
kt::Parameter disablesPorts(const std::string& bus, int number, uint32_t Owner::*member) {
  const std::string digit = std::to_string(number);
  return {bus + "PPCEXP_DIS" + digit,
          member,
          kt::Hex{0, 4},
          {0, 0xFFFF},
          "Disables support for individual bits on the " + bus + "NSPPCEXP" + digit + " and " + bus +
              "PPPCEXP" + digit + " buses"};
}
