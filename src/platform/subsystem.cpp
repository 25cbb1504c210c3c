#include "platform/subsystem.h"

#include "bus/interconnect/bus_decoder.h"
#include "bus/interconnect/exclusive_monitor.h"
#include "bus/ports.h"
#include "peripherals/memory/ram_device.h"
#include "peripherals/power/access_control_gate.h"
#include "peripherals/power/power_dependency_matrix.h"
#include "peripherals/power/power_policy_unit.h"
#include "peripherals/protection/attribution_labeller.h"
#include "peripherals/protection/exclusive_squasher.h"
#include "peripherals/protection/memory_protection_controller.h"
#include "peripherals/protection/peripheral_protection_controller.h"
#include "peripherals/protection/secure_control.h"
#include "peripherals/protection/warning_memory.h"
#include "peripherals/signals/or_gate.h"
#include "peripherals/signals/signal_router.h"
#include "peripherals/system_control/system_control.h"
#include "peripherals/system_control/system_info.h"
#include "peripherals/timers/generic_timer.h"
#include "peripherals/timers/generic_watchdog.h"
#include "peripherals/timers/system_counter.h"
#include "peripherals/timers/talax_timer.h"
#include "peripherals/watchdog/talax_watchdog.h"
#include "time/clock_divider.h"

namespace {

using kt::Signal;
using kt::unlessGiven;
using Settings = std::vector<kt::Setting>;

std::vector<kt::Parameter> parameterRows() {
  return {
      {"kestr3_systemcontrol.cpu0wait", &Subsystem::cpu0wait, false, "Whether to hold cpu0 in reset at boot"},
      {"NSC_CFG_0", &Subsystem::NSC_CFG_0, false, "Whether 0x10000000..0x1FFFFFFF is non-secure-callable"},
      {"NSC_CFG_1", &Subsystem::NSC_CFG_1, false, "Whether 0x30000000..0x3FFFFFFF is non-secure-callable"},
      {"DISABLE_GATING", &Subsystem::DISABLE_GATING, true, "Disable Memory gating logic"},
      {"HAS_CRYPTO", &Subsystem::HAS_CRYPTO, false, "Ferrovault Included. 0:No, 1: Yes"},
      {"HAS_NSS", &Subsystem::HAS_NSS, false,
       "Norlith XPL-745 based Debug infrastructure Included. 0:No, 1: Yes"},
      {"NUMCPU", &Subsystem::NUMCPU, 1, {1, 4}, "Number of Pexim-M CPU cores in the subsystem"},
      {"NUMVMBANK", &Subsystem::NUMVMBANK, 2, {0, 4}, "Number of Volatile Memory Banks"},
      {"VM_BANK_SIZE",
       &Subsystem::VM_BANK_SIZE,
       256,
       {8, 16384},
       "Volatile Memory Bank Size in KiloBytes, where the size of each bank is equal to 2^VM_ADDR_WIDTH"},
      disablesPorts("QRM", 0, &Subsystem::QRMPPCEXP_DIS0),
      disablesPorts("QRM", 1, &Subsystem::QRMPPCEXP_DIS1),
      disablesPorts("QRM", 2, &Subsystem::QRMPPCEXP_DIS2),
      disablesPorts("QRM", 3, &Subsystem::QRMPPCEXP_DIS3),
      disablesPorts("QLT", 0, &Subsystem::QLTPPCEXP_DIS0),
      disablesPorts("QLT", 1, &Subsystem::QLTPPCEXP_DIS1),
      disablesPorts("QLT", 2, &Subsystem::QLTPPCEXP_DIS2),
      disablesPorts("QLT", 3, &Subsystem::QLTPPCEXP_DIS3),
  };
}

std::vector<kt::PortRow> portRows() {
  using kt::ownPort;
  return {
      ownPort<Signal>("po_reset"),
      ownPort<Signal>("warm_reset"),
      ownPort<tq::Bus>("tqbus_s"),
      ownPort<tq::Bus>("dma_tqbus_s"),
      ownPort<kt::ClockSignal>("master_clock"),
      ownPort<kt::StateSignal>("mpc_in", 32),
      ownPort<kt::StateSignal>("ppc_in", 32),
      ownPort<kt::StateSignal>("msc_in", 32),
      ownPort<kt::Value_64>("idau_invalidate_region"),
      ownPort<tq::Bus>("idau"),
      ownPort<kt::ValueState>("qltnsppcexp_value", 4),
      ownPort<kt::ValueState>("qrmnsppcexp_value", 4),
      ownPort<kt::ValueState>("qrmpppcexp_value", 4),
      ownPort<kt::ValueState>("qltpppcexp_value", 4),
      ownPort<kt::ValueState>("security_resp"),
      ownPort<tq::Bus>("customer_ext_tqbus_m"),
      ownPort<Signal>("dma0_secure"),
      ownPort<Signal>("dma1_secure"),
      ownPort<Signal>("dma2_secure"),
      ownPort<Signal>("dma3_secure"),
      ownPort<Signal>("IRQ0", 128),
      ownPort<Signal>("NMI"),
      ownPort<kt::PChannel>("cpu_prequest"),
      ownPort<Signal>("dbgen_out"),
      ownPort<Signal>("niden_out"),
      ownPort<Signal>("spiden_out"),
      ownPort<Signal>("spniden_out"),
      ownPort<Signal>("cpuwait_out", 1),
      {"warm_reset_out", &Subsystem::warm_reset_out},
      {"po_reset_out", &Subsystem::po_reset_out},
      {"warm_reset_pulsed", &Subsystem::warm_reset_pulsed},
      {"po_reset_pulsed", &Subsystem::po_reset_pulsed},
      ownPort<kt::Value>("initsvtor", 1),
      ownPort<Signal>("lockup", 1),
      ownPort<Signal>("sysresetreq", 1),
      ownPort<Signal>("external_warm_reset_request"),
      ownPort<Signal>("sleeping", 1),
  };
}

/// A power policy unit. Modes are 0 for not supported, 1 for static and 2 for dynamic.
struct PowerModes {
  int deviceChannels = 1;
  int functionalRetention = 0;
  int fullRetention = 0;
  int logicRetention = 0;
  bool warmReset = false;
};
Settings power(PowerModes modes, kt::Setting startsOn, Settings further = {}) {
  Settings settings{{"device_channels", modes.deviceChannels},
                    {"func_ret", modes.functionalRetention},
                    {"mem_off", modes.functionalRetention},
                    {"full_ret", modes.fullRetention},
                    {"mem_ret", modes.fullRetention},
                    {"logic_ret", modes.logicRetention},
                    {"dynamic_warm_reset", modes.warmReset},
                    {"dynamic_off", true},
                    {"dynamic_on", true},
                    std::move(startsOn)};
  settings.insert(settings.end(), further.begin(), further.end());
  return settings;
}

/// In the order in which they are created, configured and reset.
std::vector<kt::Child> childRows() {
  const Settings guardsInternalMemory{
      unlessGiven("BLK_SIZE", 7, {{3, 15}}),
      unlessGiven("BLK_MAX", 1, {{1, 134217727}}),
      {"GATE_PRESENT", [](const Subsystem& subsystem) { return !subsystem.DISABLE_GATING; }}};
  const Settings followsGating{{"DISABLE_GATING", &Subsystem::DISABLE_GATING}};
  const Settings alwaysEnabled{{"enabled", true}};
  // The two aliases of a bank have different addresses. With this size, they reach the same memory.
  const Settings wrapsAtAlias{{"size", 0x10000000}};
  const Settings matchesWidth{{"match_access_width", true}};
  const Settings withoutControlFrame{unlessGiven("bypass_ctlbase", true)};
  return {
      {"refcounter", MemoryMappedCounterModule::type(), {unlessGiven("non_arch_start_at_default", true)}},
      {"timer0", MemoryMappedGenericTimer::type(), withoutControlFrame},
      {"timer1", MemoryMappedGenericTimer::type(), withoutControlFrame},
      {"timer2", MemoryMappedGenericTimer::type(), withoutControlFrame},
      {"timer3",
       MemoryMappedGenericTimer::type(),
       {{"frame_security", "S"}, unlessGiven("bypass_ctlbase", true)}},
      {"nonsecure_watchdog", MemoryMappedGenericWatchdog::type(), {{"NONSECURE", true}}},
      {"secure_watchdog", MemoryMappedGenericWatchdog::type(), {{"NONSECURE", false}}},
      {"clockdivider", kt::ClockDivider::type(), {{"mul", 100000000}}},
      {"clock32kHz", kt::ClockDivider::type(), {{"mul", 32000}}},
      {"secure_control_register_block",
       KALU2_SecureCtrl::type(),
       {{"NSC_CFG_0", &Subsystem::NSC_CFG_0},
        {"NSC_CFG_1", &Subsystem::NSC_CFG_1},
        {"DISABLE_GATING", &Subsystem::DISABLE_GATING},
        {"platform_type", 4},
        {"QRMPPCEXP_DIS0", &Subsystem::QRMPPCEXP_DIS0},
        {"QRMPPCEXP_DIS1", &Subsystem::QRMPPCEXP_DIS1},
        {"QRMPPCEXP_DIS2", &Subsystem::QRMPPCEXP_DIS2},
        {"QRMPPCEXP_DIS3", &Subsystem::QRMPPCEXP_DIS3},
        {"QLTPPCEXP_DIS0", &Subsystem::QLTPPCEXP_DIS0},
        {"QLTPPCEXP_DIS1", &Subsystem::QLTPPCEXP_DIS1},
        {"QLTPPCEXP_DIS2", &Subsystem::QLTPPCEXP_DIS2},
        {"QLTPPCEXP_DIS3", &Subsystem::QLTPPCEXP_DIS3}}},
      {"mpc_kestr3_internal_sram0", KESTR3_MemoryProtectionController::type(), guardsInternalMemory},
      {"mpc_kestr3_internal_sram1", KESTR3_MemoryProtectionController::type(), guardsInternalMemory},
      {"qrm_ppc_kestr3_subsystem0", KESTR_PeripheralProtectionController::type(), followsGating},
      {"qrm_ppc_kestr3_subsystem1", KESTR_PeripheralProtectionController::type(), followsGating},
      {"s32k_timer", TALAX_Timer::type()},
      {"s32k_watchdog", TALAX_Watchdog::type()},
      {"pdcm", PDCM::type(), {{"ppu_version", 1}}},
      {"acg_sram0", KESTR_AccessControlGate::type(), alwaysEnabled},
      {"acg_sram1", KESTR_AccessControlGate::type(), alwaysEnabled},
      {"acg_cpu0", KESTR_AccessControlGate::type(), alwaysEnabled},
      {"sys_ppu", PPUv1::type(),
       power({.fullRetention = 2}, {"default_power_state_on", true},
             {{"default_pwr_dyn_en", true}, {"op_active_cfg", 1}, {"num_opmode_cfg", 2}})},
      {"cpu0core_ppu", PPUv1::type(),
       power({.deviceChannels = 0,
              .functionalRetention = 2,
              .fullRetention = 2,
              .logicRetention = 2,
              .warmReset = true},
             {"default_power_state_on", [](const Subsystem& subsystem) { return !subsystem.cpu0wait; }},
             {{"is_core_ppu", true},
              {"default_pwr_dyn_en", true},
              {"op_active_cfg", 1},
              {"num_opmode_cfg", 3},
              {"use_active_signal", true}})},
      {"crypto_ppu", PPUv1::type(), power({}, {"default_power_state_on", false})},
      {"mgmt_ppu", PPUv1::type(), power({}, {"default_power_state_on", false})},
      {"dbg_ppu", PPUv1::type(), power({}, {"default_power_state_on", true}, {{"default_pwr_dyn_en", true}})},
      {"kestr3_systeminfo",
       KESTR3_SystemInfo::type(),
       {{"NUMCPU", &Subsystem::NUMCPU},
        {"NUMVMBANK", &Subsystem::NUMVMBANK},
        {"VM_BANK_SIZE", &Subsystem::VM_BANK_SIZE},
        {"HAS_NSS", &Subsystem::HAS_NSS},
        {"HAS_CRYPTO", &Subsystem::HAS_CRYPTO},
        unlessGiven("CPU0_HAS_TCM", false)}},
      {"kestr3_systemcontrol",
       KESTR3_SystemControl::type(),
       {{"NUMCPU", &Subsystem::NUMCPU},
        {"NUMVMBANK", &Subsystem::NUMVMBANK},
        {"cpu0wait", &Subsystem::cpu0wait}}},
      {"kestr3_cpuidentity", KESTR_CPUIdentity::type(), {{"platform_type", 4}}},
      {"idau_labeller", LabellerIdauSecurity::type()},
      {"kestr3_internal_sram0", RAMDevice::type(), wrapsAtAlias},
      {"kestr3_internal_sram1", RAMDevice::type(), wrapsAtAlias},
      {"exclusive_monitor_decoder", tq::BusDecoder::type()},
      {"kestr3_peripherals_subsystem", tq::BusDecoder::type()},
      {"tqbusdecoder", tq::BusDecoder::type()},
      {"bus_error_warning_memory",
       WarningMemory::type(),
       {{"warning", "Attempted to access unmapped address."},
        {"warn_on_reads", true},
        {"warn_on_writes", true},
        {"abort_on_reads", true},
        {"abort_on_writes", true}}},
      {"exclusive_squasher", TQBusExclusiveSquasher::type()},
      {"exclusive_monitor_kestr3_internal_sram0", tq::TQBusExclusiveMonitor::type(), matchesWidth},
      {"exclusive_monitor_kestr3_internal_sram1", tq::TQBusExclusiveMonitor::type(), matchesWidth},
      {"nmi_or_gate", OrGate::type()},
      {"signal_router", SignalRouter::type(), {{"platform_type", 2}}},
  };
}

std::vector<kt::Wire> wireRows() {
  return {
      // Clocks and watchdogs
      {"po_reset", &Subsystem::powerOnReset},
      {"warm_reset", &Subsystem::warmReset},
      {"master_clock", "clockdivider.clk_in"},
      {"master_clock", "clock32kHz.clk_in"},
      {"clockdivider.clk_out", "refcounter.clk_in"},
      {"clock32kHz.clk_out", "s32k_timer.clock"},
      {"clock32kHz.clk_out", "s32k_watchdog.clk_in"},
      {"s32k_watchdog.irq_out", "nmi_or_gate.input[0]"},
      {"secure_watchdog.WS0", "nmi_or_gate.input[1]"},
      {"nonsecure_watchdog.WS1", "signal_router.watchdog_ns_reset_req"},
      {"nonsecure_watchdog.WS0", "signal_router.watchdog_ns_interrupt"},
      {"nmi_or_gate.output", "NMI"},

      // Timers
      {"s32k_timer.irq_out", "signal_router.s32k_timer"},
      {"timer0.cntpsirq[0]", "signal_router.timer0"},
      {"timer1.cntpsirq[0]", "signal_router.timer1"},
      {"timer2.cntpsirq[0]", "signal_router.timer2"},
      {"timer3.cntpsirq[0]", "signal_router.timer3"},
      {"refcounter.cntvalueb", "timer{0..3}.cntvalueb"},
      {"refcounter.cntvalueb", "secure_watchdog.cntvalueb"},
      {"refcounter.cntvalueb", "nonsecure_watchdog.cntvalueb"},

      // Security controllers
      {"secure_control_register_block.mpc_out", "signal_router.mpc_combined"},
      {"secure_control_register_block.ppc_out", "signal_router.ppc_combined"},
      {"secure_control_register_block.msc_out", "signal_router.msc_combined"},
      {"secure_control_register_block.dma{0..1}_secure", "dma{0..1}_secure"},
      {"msc_in[*]", "secure_control_register_block.msc_in[*]"},
      {"ppc_in[*]", "secure_control_register_block.ppc_in[*]"},
      {"mpc_in[*]", "secure_control_register_block.mpc_in[*]"},
      {"mpc_kestr3_internal_sram{0..1}.mpc_irq", "secure_control_register_block.mpc_in[0..1]"},
      {"secure_control_register_block.security_resp", "mpc_kestr3_internal_sram{0..1}.cfg_sec_resp"},
      {"idau_invalidate_region", "qrm_ppc_kestr3_subsystem{0..1}.idau_invalidate_region"},
      {"qrm_ppc_kestr3_subsystem{0..1}.ppc_irq", "secure_control_register_block.ppc_in[0..1]"},
      {"secure_control_register_block.security_resp", "qrm_ppc_kestr3_subsystem{0..1}.cfg_sec_resp"},
      {"secure_control_register_block.qrmnsppc{0..1}", "qrm_ppc_kestr3_subsystem{0..1}.cfg_nonsec"},
      {"secure_control_register_block.qrmpppc{0..1}", "qrm_ppc_kestr3_subsystem{0..1}.cfg_ap"},
      {"secure_control_register_block.qrmnsppcexp[*]", "qrmnsppcexp_value[*]"},
      {"secure_control_register_block.qrmpppcexp[*]", "qrmpppcexp_value[*]"},
      {"secure_control_register_block.qltnsppcexp[*]", "qltnsppcexp_value[*]"},
      {"secure_control_register_block.qltpppcexp[*]", "qltpppcexp_value[*]"},
      {"secure_control_register_block.security_resp", "security_resp"},

      // System control
      {"kestr3_systemcontrol.dbgen_out", "dbgen_out"},
      {"kestr3_systemcontrol.niden_out", "niden_out"},
      {"kestr3_systemcontrol.spiden_out", "spiden_out"},
      {"kestr3_systemcontrol.spniden_out", "spniden_out"},
      {"kestr3_systemcontrol.cpuwait_out[0]", "cpuwait_out[0]"},
      {"kestr3_systemcontrol.initsvtor[0]", "initsvtor[0]"},
      {"kestr3_systemcontrol.po_reset", "po_reset"},
      {"kestr3_systemcontrol.warm_reset", "warm_reset"},

      // Power
      {"kestr3_systemcontrol.pdcm_tqbus_m", "pdcm.tqbus_s"},
      {"cpu0core_ppu.devpactive", "cpu_prequest"},
      {"cpu0core_ppu.powerdown", "po_reset_pulsed[0]"},
      {"pdcm.pd_cpu0core_powerrequest", "cpu0core_ppu.wakerequest"},
      {"pdcm.pd_sys_powerrequest", "sys_ppu.wakerequest"},
      {"mgmt_ppu.irq", "signal_router.mgmt_ppu"},
      {"sys_ppu.irq", "signal_router.sys_ppu"},
      {"cpu0core_ppu.irq", "signal_router.cpu0_ppu"},
      {"crypto_ppu.irq", "signal_router.crypt_ppu"},
      {"signal_router.IRQ0[*]", "IRQ0[*]"},
      {"sys_ppu.ppuhwstat", "pdcm.pd_sys_hwstate"},
      {"cpu0core_ppu.ppuhwstat", "pdcm.pd_cpu0core_hwstate"},
      {"crypto_ppu.ppuhwstat", "pdcm.pd_cc_hwstate"},
      {"cpu0core_ppu.ppuhwstat", "acg_cpu0.master_ppuhwstat"},
      {"acg_cpu0.master_wake_request", "cpu0core_ppu.wakerequest"},
      {"sys_ppu.ppuhwstat", "acg_cpu0.slave_ppuhwstat"},
      {"acg_cpu0.wake_request", "sys_ppu.wakerequest"},

      // The processor's path to the decoder: labelled, then filtered. Other masters enter after the filter.
      {"dma_tqbus_s", "exclusive_monitor_decoder.tqbus_s"},
      {"tqbus_s", "idau_labeller.tqbus_s"},
      {"idau_labeller.tqbus_m", "secure_control_register_block.mem_gating_filter_in"},
      {"idau_labeller.idau", "idau"},
      {"idau_invalidate_region", "idau_labeller.idau_invalidate_region"},
      {"secure_control_register_block.mem_gating_filter_out", "exclusive_monitor_decoder.tqbus_s"},
      {"secure_control_register_block.idau", "idau"},
      {"exclusive_squasher.tqbus_m", "tqbusdecoder.tqbus_s"},
      {"mpc_kestr3_internal_sram{0..1}.tqbus_m", "exclusive_monitor_kestr3_internal_sram{0..1}.tqbus_s"},
      {"exclusive_monitor_kestr3_internal_sram{0..1}.tqbus_m", "acg_sram{0..1}.tqbus_s"},
      {"acg_sram{0..1}.tqbus_m", "kestr3_internal_sram{0..1}.tqbus"},
      {"qrm_ppc_kestr3_subsystem0.tqbus_m[0]", "timer0.tqbus_base_s[0]"},
      {"qrm_ppc_kestr3_subsystem0.tqbus_m[1]", "timer1.tqbus_base_s[0]"},
      {"qrm_ppc_kestr3_subsystem0.tqbus_m[2]", "timer2.tqbus_base_s[0]"},
      {"qrm_ppc_kestr3_subsystem0.tqbus_m[3]", "timer3.tqbus_base_s[0]"},
      {"qrm_ppc_kestr3_subsystem1.tqbus_m[0]", "s32k_timer.tqbus"},

      // Reset requests. The reset happens during the call, and switches the output off again. So all other
      // wires of these outputs must come first: they would otherwise report "off" before "on".
      {"s32k_watchdog.reset_out", "kestr3_systemcontrol.slow_clock_watchdog_reset_request"},
      {"secure_watchdog.WS1", "kestr3_systemcontrol.secure_watchdog_reset_request"},
      {"nonsecure_watchdog.WS1", "kestr3_systemcontrol.nonsecure_watchdog_reset_request"},
      {"sysresetreq[0]", "kestr3_systemcontrol.cpu0_warm_reset_request"},
      {"lockup[0]", "kestr3_systemcontrol.cpu0_lockup_reset_request"},
      {"external_warm_reset_request", "kestr3_systemcontrol.subsystem_hardware_reset_request"},
  };
}

std::vector<kt::AddressRange> rangeRows() {
  return {
      {"exclusive_monitor_decoder", 0x00000000, 0xFFFFFFFF, "exclusive_squasher.tqbus_s"},

      // Accesses that no later row takes go to the board.
      {"tqbusdecoder", 0x00000000, 0xFFFFFFFF, "bus_error_warning_memory.tqbus"},
      {"tqbusdecoder", 0x00000000, 0xFFFFFFFF, "customer_ext_tqbus_m"},
      {"tqbusdecoder", 0x4001F000, 0x4001FFFF, "kestr3_peripherals_subsystem.tqbus_s", 0x0001F000},
      {"tqbusdecoder", 0x5001F000, 0x5001FFFF, "kestr3_peripherals_subsystem.tqbus_s", 0x0001F000},
      {"tqbusdecoder", 0x48000000, 0x48003FFF, "kestr3_peripherals_subsystem.tqbus_s", 0x08000000},
      {"tqbusdecoder", 0x58000000, 0x58003FFF, "kestr3_peripherals_subsystem.tqbus_s", 0x08000000},
      {"tqbusdecoder", 0x48020000, 0x4802FFFF, "kestr3_peripherals_subsystem.tqbus_s", 0x08020000},
      {"tqbusdecoder", 0x58020000, 0x5802FFFF, "kestr3_peripherals_subsystem.tqbus_s", 0x08020000},
      {"tqbusdecoder", 0x58100000, 0x58100FFF, "refcounter.tqbus_control_s"},
      {"tqbusdecoder", 0x58101000, 0x58101FFF, "refcounter.tqbus_read_s"},
      {"tqbusdecoder", 0x48101000, 0x48101FFF, "refcounter.tqbus_read_s"},
      {"tqbusdecoder", 0x48040000, 0x48040FFF, "nonsecure_watchdog.ctl_tqbus_s"},
      {"tqbusdecoder", 0x48041000, 0x48041FFF, "nonsecure_watchdog.ref_tqbus_s"},
      {"tqbusdecoder", 0x40080000, 0x40080FFF, "secure_control_register_block.tqbus_nonsecure_kestr"},
      {"tqbusdecoder", 0x58021000, 0x58021FFF, "kestr3_systemcontrol.tqbus_s"},
      {"tqbusdecoder", 0x58022000, 0x58022FFF, "sys_ppu.tqbus_s"},
      {"tqbusdecoder", 0x58023000, 0x58023FFF, "cpu0core_ppu.tqbus_s"},
      {"tqbusdecoder", 0x58027000, 0x58027FFF, "crypto_ppu.tqbus_s"},
      {"tqbusdecoder", 0x58028000, 0x58028FFF, "mgmt_ppu.tqbus_s"},
      {"tqbusdecoder", 0x58029000, 0x58029FFF, "dbg_ppu.tqbus_s"},
      {"tqbusdecoder", 0x5802E000, 0x5802EFFF, "s32k_watchdog.tqbus_s"},
      {"tqbusdecoder", 0x58040000, 0x58040FFF, "secure_watchdog.ctl_tqbus_s"},
      {"tqbusdecoder", 0x58041000, 0x58041FFF, "secure_watchdog.ref_tqbus_s"},
      {"tqbusdecoder", 0x50080000, 0x50080FFF, "secure_control_register_block.tqbus_secure_kestr"},
      {"tqbusdecoder", 0x50083000, 0x50083FFF, "mpc_kestr3_internal_sram0.config_tqbus_s"},
      {"tqbusdecoder", 0x50084000, 0x50084FFF, "mpc_kestr3_internal_sram1.config_tqbus_s"},

      {"kestr3_peripherals_subsystem", 0x08000000, 0x08000FFF, "qrm_ppc_kestr3_subsystem0.tqbus_s[0]"},
      {"kestr3_peripherals_subsystem", 0x08001000, 0x08001FFF, "qrm_ppc_kestr3_subsystem0.tqbus_s[1]"},
      {"kestr3_peripherals_subsystem", 0x08002000, 0x08002FFF, "qrm_ppc_kestr3_subsystem0.tqbus_s[2]"},
      {"kestr3_peripherals_subsystem", 0x08003000, 0x08003FFF, "qrm_ppc_kestr3_subsystem0.tqbus_s[3]"},
      {"kestr3_peripherals_subsystem", 0x0001F000, 0x0001FFFF, "kestr3_cpuidentity.tqbus_s"},
      {"kestr3_peripherals_subsystem", 0x08020000, 0x08020FFF, "kestr3_systeminfo.tqbus_s"},
      {"kestr3_peripherals_subsystem", 0x0802F000, 0x0802FFFF, "qrm_ppc_kestr3_subsystem1.tqbus_s[0]"},
  };
}

}  // namespace

const kt::ComponentType& Subsystem::type() {
  static const kt::ComponentType type{.name = "Ombra_DRX_710",
                                      .description = "Ombra_DRX_710 subsystem",
                                      .kind = "System",
                                      .debugVersion = "unreleased",
                                      .parameters = parameterRows(),
                                      .ports = portRows(),
                                      .children = childRows(),
                                      .wires = wireRows(),
                                      .addressRanges = rangeRows(),
                                      .make = kt::make<Subsystem>};
  return type;
}

void Subsystem::onBuilt() {
  // The two memory banks follow each other, and appear again at the secure address.
  const uint64_t size = VM_BANK_SIZE * 1024;
  dynamic_cast<KALU2_SecureCtrl&>(*findChild("secure_control_register_block")).setInternalMemory(2 * size);
  for (uint64_t base : {0x21000000, 0x31000000}) {
    map({"tqbusdecoder", base, base + size - 1, "mpc_kestr3_internal_sram0.tqbus_s", base});
    map({"tqbusdecoder", base + size, base + 2 * size - 1, "mpc_kestr3_internal_sram1.tqbus_s", base + size});
  }
}

void Subsystem::passReset(Signal::State state, Signal& level, Signal& pulse) {
  level.setValue(state);
  if (state != Signal::State::Set) return;
  pulse.drive(true);
  pulse.drive(false);
}
