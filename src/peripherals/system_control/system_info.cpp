#include "peripherals/system_control/system_info.h"

#include <bit>

#include "bus/bus_slave.h"
#include "peripherals/identification.h"

namespace {

constexpr uint32_t kProcessorKind = 3;

/// A processor's byte in the configuration words: its kind, and its tightly coupled memory.
uint32_t processor(bool exists, bool hasMemory, uint32_t banks) {
  return (exists ? kProcessorKind : 0) | (hasMemory ? 1 << 3 | banks << 4 : 0);
}

}  // namespace

const kt::ComponentType& KESTR3_SystemInfo::type() {
  using Self = KESTR3_SystemInfo;
  static const kt::ComponentType type = [] {
    const auto memory = [](const char* cpu) {
      return std::string("CPU ") + cpu + " has System TCM. 0:No, 1: Yes";
    };
    const auto bank = [](const char* cpu) {
      return std::string("The VM Bank that is the TCM memory for CPU ") + cpu;
    };
    kt::ComponentType type{
        .name = "KESTR3_SystemInfo",
        .description = "KESTR Subsystem 3.0 System Information registers",
        .kind = "Other",
        .parameters =
            {{"NUMCPU", &Self::NUMCPU, 1, {1, 4}, "Number of Pexim-M CPU cores in the subsystem"},
             {"NUMVMBANK", &Self::NUMVMBANK, 2, {0, 4}, "Number of Volatile Memory Banks"},
             {"VM_BANK_SIZE",
              &Self::VM_BANK_SIZE,
              256,
              {1, 0x200000},
              "Volatile Memory Bank Size in KiloBytes, where the size of each bank is equal to 2^VM_ADDR_WIDTH"},
             {"CPU0_HAS_TCM", &Self::CPU0_HAS_TCM, false, memory("0")},
             {"CPU0_TCM_BANK_NUM", &Self::CPU0_TCM_BANK_NUM, 0, {0, 15}, bank("0")},
             {"CPU1_HAS_TCM", &Self::CPU1_HAS_TCM, false, memory("1")},
             {"CPU1_TCM_BANK_NUM", &Self::CPU1_TCM_BANK_NUM, 0, {0, 15}, bank("1")},
             {"CPU2_HAS_TCM", &Self::CPU2_HAS_TCM, false, memory("2")},
             {"CPU2_TCM_BANK_NUM", &Self::CPU2_TCM_BANK_NUM, 0, {0, 15}, bank("2")},
             {"CPU3_HAS_TCM", &Self::CPU3_HAS_TCM, false, memory("3")},
             {"CPU3_TCM_BANK_NUM", &Self::CPU3_TCM_BANK_NUM, 0, {0, 15}, bank("3")},
             {"HAS_CRYPTO", &Self::HAS_CRYPTO, false, "Ferrovault Included. 0:No, 1: Yes"},
             {"HAS_NSS", &Self::HAS_NSS, false,
              "Norlith XPL-745 based Debug infrastructure Included. 0:No, 1: Yes"}},
        .ports = {kt::ownPort<tq::Bus>("tqbus_s")},
        .children = {{"busslave", tq::BusSlave::type(), {{"size", 4096}}}},
        .wires = {{"tqbus_s", "busslave.tqbus_s"},
                  {"busslave.device", tq::registers({.writes = tq::kWords})}},
        .registers = {{0x000, "SOC_INDENTITY", kt::constant(0x7E00043B)},
                      {0x004, "SYS_CONFIG0", reads(&Self::configuration0)},
                      {0x008, "SYS_CONFIG1", reads(&Self::configuration1)}},
        .unlistedRegisters = identification(0x58),
        .make = kt::make<Self>};
    type.unlistedRegisters.push_back({0xFC8, "", kt::constant(0x74A0043B)});
    return type;
  }();
  return type;
}

uint32_t KESTR3_SystemInfo::configuration0() const {
  const uint32_t bankMegabytes = VM_BANK_SIZE >> 10;
  const uint32_t bankSize = bankMegabytes ? std::bit_width(bankMegabytes) - 1 : 0;
  return NUMVMBANK | bankSize << 4 | HAS_CRYPTO << 9 | HAS_NSS << 10 |
         processor(true, CPU0_HAS_TCM, CPU0_TCM_BANK_NUM) << 16 |
         processor(NUMCPU >= 2, CPU1_HAS_TCM, CPU1_TCM_BANK_NUM) << 24;
}

uint32_t KESTR3_SystemInfo::configuration1() const {
  return processor(NUMCPU >= 3, CPU2_HAS_TCM, CPU2_TCM_BANK_NUM) |
         processor(NUMCPU >= 4, CPU3_HAS_TCM, CPU3_TCM_BANK_NUM) << 8;
}

const kt::ComponentType& KESTR_CPUIdentity::type() {
  using Self = KESTR_CPUIdentity;
  static const kt::ComponentType type{
      .name = "KESTR_CPUIdentity",
      .description = "KESTR Subsystem CPU_IDENTITY registers",
      .kind = "Other",
      .parameters =
          {{"platform_type",
            &Self::platform_type,
            0,
            {0, 4},
            "0:KALU2 ; 1:KESTR Kit ; 2:DRX-610 ; 3:TULP ; 4:Ombra_DRX-710"},
           {"debugger_master_id", &Self::debugger_master_id, kt::Hex{0xFFFFFFFF}, {0, 0xFFFFFFFF}, ""}},
      .ports = {kt::ownPort<tq::Bus>("tqbus_s")},
      .children = {{"busslave", tq::BusSlave::type(), {{"size", 4096}}}},
      .wires = {{"tqbus_s", "busslave.tqbus_s"}, {"busslave.device", &Self::device}},
      .registers = {{0x000, "CPU_IDENTITY", reads(&Self::identity)}},
      .unlistedRegisters = identification(0x55),
      .make = kt::make<Self>};
  return type;
}

uint32_t KESTR_CPUIdentity::identity() const {
  if (!isPresent()) return 0;
  return (device.isAccessedOverBus() ? device.accessAttributes().masterId : debugger_master_id) & 0xF;
}
