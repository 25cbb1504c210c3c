// The prototyping board around the processor: memories, peripherals, buses and the embedded subsystem.
#pragma once

#include "bus/ports.h"
#include "components/component_type.h"
#include "framework/ports.h"

class Board final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  std::string cpu_name;
  uint32_t SCC_ID_AN;
  uint32_t SCC_ID_Variant;
  uint32_t SCC_ID_Revision;
  bool cpu0wait;
  bool cpu1wait;
  uint32_t config_type;  // 0: the board's own memory map, 1: that of the embedded subsystem
  uint32_t extra_psram_size;
  bool DISABLE_GATING;
  bool NSC_CFG_0;
  bool NSC_CFG_1;
  uint32_t QRMPPCEXP_DIS0, QRMPPCEXP_DIS1, QRMPPCEXP_DIS2, QRMPPCEXP_DIS3;
  uint32_t QLTPPCEXP_DIS0, QLTPPCEXP_DIS1, QLTPPCEXP_DIS2, QLTPPCEXP_DIS3;
  bool GPIO_test_enable;
  bool HAS_CRYPTO;
  bool HAS_NSS;

  void powerOnReset(kt::Signal::State state) { resetOn(state, 0); }
  void warmReset(kt::Signal::State state) { resetOn(state, 1); }
  // These choose the outputs of the board's bus routers.
  uint32_t routeByMemoryMap(const tq::TransactionAttributes*, uint64_t, bool) { return config_type; }
  uint32_t routeExtraMemory(const tq::TransactionAttributes*, uint64_t, bool) {
    return extra_psram_size == 0 || config_type != 0;
  }

 private:
  void resetOn(kt::Signal::State state, int level) {
    if (state == kt::Signal::State::Set) reset(level);
  }
};
