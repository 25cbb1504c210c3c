#include "platform/board.h"

#include "bus/interconnect/bus_decoder.h"
#include "bus/interconnect/exclusive_monitor.h"
#include "clocks/clock_divider.h"
#include "host/network/host_bridge.h"
#include "host/terminal/telnet_terminal.h"
#include "host/visualisation/kalu2_visualisation.h"
#include "peripherals/audio/kalu2_audio.h"
#include "peripherals/display/kalu2_lcd.h"
#include "peripherals/display/kalu2_touch_screen.h"
#include "peripherals/dma/qd903_dmac.h"
#include "peripherals/ethernet/smsc_91c111.h"
#include "peripherals/gpio/connection_test_signals.h"
#include "peripherals/gpio/talax_gpio.h"
#include "peripherals/memory/ram_device.h"
#include "peripherals/protection/attribution_labeller.h"
#include "peripherals/protection/exclusive_squasher.h"
#include "peripherals/protection/memory_protection_controller.h"
#include "peripherals/protection/peripheral_protection_controller.h"
#include "peripherals/protection/secure_control.h"
#include "peripherals/protection/security_modifier.h"
#include "peripherals/protection/warning_memory.h"
#include "peripherals/router/tq_bus_router.h"
#include "peripherals/signals/or_gate.h"
#include "peripherals/spi/qs417_ssp.h"
#include "peripherals/subsystem/signal_router.h"
#include "peripherals/system_control/talax_sysctrl.h"
#include "peripherals/timers/fpga_sysctrl.h"
#include "peripherals/timers/talax_timer.h"
#include "peripherals/uart/talax_uart.h"
#include "peripherals/vga/kalu2_vga.h"
#include "peripherals/watchdog/talax_watchdog.h"
#include "platform/subsystem.h"

namespace {

using kt::Hex;
using Settings = std::vector<kt::Setting>;

const Settings kReadsAsZero{{"fill1", 0}, {"fill2", 0}};
const Settings kMatchesWidth{{"match_access_width", true}};

/// A peripheral protection controller of which the user can disable single ports.
Settings protects(uint32_t Board::*disabledPorts) {
  return {{"DISABLE_GATING", &Board::DISABLE_GATING},
          {"PORTx_ENABLE", [disabledPorts](const Board& board) { return board.*disabledPorts ^ 0xFFFF; }}};
}

/// A memory protection controller with blocks of 8 KiB.
Settings protects(uint32_t lastBlock, kt::Setting disableGating) {
  return {{"BLK_CFG", 3}, {"BLK_MAX", lastBlock}, {"GATE_RESP", 0}, std::move(disableGating)};
}

Settings modifiesSecurity() {
  return {kt::unlessGiven("behaviour_ns_to_s", 0, {},
                          "Behaviour for NS transactions to S space : 0:block 1:transmit 2:convert to S"),
          {"behaviour_s_to_ns", [](const Board& board) { return board.config_type == 0 ? 2 : 0; }}};
}

std::vector<kt::Parameter> parameterRows() {
  const kt::Range sixteenBits{0, 0xFFFF};
  auto disables = [&](std::string bus, int number, uint32_t Board::*member) {
    const std::string digit = std::to_string(number);
    return kt::Parameter(bus + "PPCEXP_DIS" + digit, member, Hex{0, 4}, sixteenBits,
                         "Disables support for individual bits on the " + bus + "NSPPCEXP" + digit + " and " +
                             bus + "PPPCEXP" + digit + " buses");
  };
  return {
      {"cpu_name", &Board::cpu_name, "", "CPU name to be displayed in the CLCD window title"},
      {"SCC_ID.AN",
       &Board::SCC_ID_AN,
       Hex{0},
       {0, 4095},
       "SCC_ID[15:4], Primary part number i.e. Application Note number"},
      {"SCC_ID.Variant",
       &Board::SCC_ID_Variant,
       Hex{0},
       {0, 15},
       "SCC_ID[23:20], X in the FGPA version 'rXpY'"},
      {"SCC_ID.Revision",
       &Board::SCC_ID_Revision,
       Hex{1},
       {0, 15},
       "SCC_ID[3:0], Y in the FGPA version 'rXpY'"},
      {"kestr3_systemcontrol.cpu0wait", &Board::cpu0wait, false, "Whether to hold cpu0 in reset at boot"},
      {"kestr3_systemcontrol.cpu1wait", &Board::cpu1wait, false, "Whether to hold cpu1 in reset at boot"},
      {"config_type", &Board::config_type, 0, {0, 1}, "0:Original KALU2 ; 1:Ombra_DRX-710"},
      {"extra_psram_size",
       &Board::extra_psram_size,
       Hex{0x02000000, 8},
       {0, 0x5F000000},
       "Size of extra PSRAM RAM"},
      {"DISABLE_GATING", &Board::DISABLE_GATING, true, "Disable Memory gating logic"},
      {"NSC_CFG_0", &Board::NSC_CFG_0, false, "Whether 0x10000000..0x1FFFFFFF is non-secure-callable"},
      {"NSC_CFG_1", &Board::NSC_CFG_1, false, "Whether 0x30000000..0x3FFFFFFF is non-secure-callable"},
      disables("QRM", 0, &Board::QRMPPCEXP_DIS0),
      disables("QRM", 1, &Board::QRMPPCEXP_DIS1),
      disables("QRM", 2, &Board::QRMPPCEXP_DIS2),
      disables("QRM", 3, &Board::QRMPPCEXP_DIS3),
      disables("QLT", 0, &Board::QLTPPCEXP_DIS0),
      disables("QLT", 1, &Board::QLTPPCEXP_DIS1),
      disables("QLT", 2, &Board::QLTPPCEXP_DIS2),
      disables("QLT", 3, &Board::QLTPPCEXP_DIS3),
      {"GPIO_test_enable", &Board::GPIO_test_enable, false, "Enable GPIO connection test"},
      {"HAS_CRYPTO", &Board::HAS_CRYPTO, false, "Lockwell Included. 0:No, 1: Yes"},
      {"HAS_NSS", &Board::HAS_NSS, false,
       "Norlith Vemla-4 based Debug infrastructure Included. 0:No, 1: Yes"},
  };
}

std::vector<kt::PortRow> portRows() {
  using kt::ownPort;
  using kt::Signal;
  return {
      ownPort<tq::Bus>("tqbus"),
      ownPort<tq::Bus>("qltp_s"),
      ownPort<kt::ClockSignal>("master_clock"),
      ownPort<Signal>("IRQ0", 128),
      ownPort<Signal>("IRQ1", 128),
      ownPort<Signal>("NMI"),
      ownPort<kt::InstructionCount>("ticks"),
      ownPort<kt::PChannel>("cpu_prequest"),
      ownPort<Signal>("dbgen_out"),
      ownPort<Signal>("niden_out"),
      ownPort<Signal>("spiden_out"),
      ownPort<Signal>("spniden_out"),
      ownPort<Signal>("cpuwait_out", 2),
      ownPort<Signal>("wicenable_out", 2),
      ownPort<Signal>("warm_reset_out"),
      ownPort<Signal>("po_reset_out"),
      ownPort<Signal>("warm_reset_pulsed"),
      ownPort<Signal>("po_reset_pulsed", 2),
      ownPort<kt::Value>("initsvtor", 2),
      ownPort<Signal>("lockup", 2),
      ownPort<Signal>("sysresetreq", 2),
      ownPort<Signal>("external_warm_reset_request"),
      ownPort<Signal>("po_reset"),
      ownPort<Signal>("warm_reset"),
      ownPort<tq::Bus>("idau"),
      ownPort<kt::Value_64>("idau_invalidate_region"),
      ownPort<Signal>("cpu_halt_test"),
      ownPort<tq::TQBusRouterControl>("filter_config_type"),
      ownPort<tq::TQBusRouterControl>("filter_extra_psram_kalu2"),
  };
}

/// In the order in which they are created, configured and reset.
std::vector<kt::Child> childRows() {
  return {
      {"kalu2_audio", KALU2_Audio::type()},
      {"touchscreen_interface", KALU2_TouchScreen::type()},
      {"clock50Hz", kt::ClockDivider::type(), {{"mul", 50}}},
      {"clockdivider", kt::ClockDivider::type(), {{"mul", 25000000}}},
      {"qs417_ssp_kalu2", QS417_SSP_KALU2::type()},
      {"UART2", TALAX_UART::type()},
      {"UART1", TALAX_UART::type()},
      {"kalu2_visualisation", KALU2_Visualisation::type(), {{"cpu_name", &Board::cpu_name}}},
      {"kalu2_lcd", KALU2_LCD::type()},
      {"fpga_sysctrl", FPGA_SysCtrl::type()},
      {"telnetterminal0", TelnetTerminal::type()},
      {"telnetterminal1", TelnetTerminal::type()},
      {"telnetterminal2", TelnetTerminal::type()},
      {"PSRAM_J3", RAMDevice::type()},
      {"UART0", TALAX_UART::type()},
      {"kalu2_timer1", TALAX_Timer::type()},
      {"VGA_interface",
       KALU2_VGA::type(),
       {{"SCC_ID.AN", &Board::SCC_ID_AN},
        {"SCC_ID.Variant", &Board::SCC_ID_Variant},
        {"SCC_ID.Revision", &Board::SCC_ID_Revision}}},
      {"talax_sysctrl", TALAX_SysCtrl::type()},
      {"GPIO1", TALAX_GPIO::type()},
      {"talax_watchdog", TALAX_Watchdog::type()},
      {"kalu2_timer0", TALAX_Timer::type()},
      {"GPIO0", TALAX_GPIO::type()},
      {"kalu2_talax_dualtimer", TALAX_DualTimer::type()},
      {"PSRAM", RAMDevice::type()},
      {"ssram2", RAMDevice::type()},
      {"ssram1", RAMDevice::type()},
      {"stub0", RAMDevice::type(), kReadsAsZero},
      {"stub1", RAMDevice::type(), kReadsAsZero},
      {"stub_i2c1", RAMDevice::type(), kReadsAsZero},
      {"stub_i2s", RAMDevice::type(), kReadsAsZero},
      {"stub_spi0", RAMDevice::type(), kReadsAsZero},
      {"stub_spi2", RAMDevice::type(), kReadsAsZero},
      {"tqbusdecoder", tq::BusDecoder::type()},
      {"uart_overflows_or_gate", OrGate::type()},
      {"expansion_warning_memory",
       WarningMemory::type(),
       {{"warning", "Attempted to access unmapped peripheral address, Read As Zero and Write Ignored."},
        {"warn_on_reads", true},
        {"warn_on_writes", true}}},
      {"smsc_91c111", SMSC_91C111::type()},
      {"hostbridge", HostBridgeComponent::type()},
      {"kalu2_peripherals", tq::BusDecoder::type()},
      {"kestr3_peripherals_expansion1", tq::BusDecoder::type()},
      {"GPIO2", TALAX_GPIO::type()},
      {"GPIO3", TALAX_GPIO::type()},
      {"gpio_0_or_2", OrGate::type()},
      {"gpio_1_or_3", OrGate::type()},
      {"GPIO_connection_test",
       GPIO_Connection_Test::type(),
       {{"GPIO_test_enable", &Board::GPIO_test_enable}}},
      {"drx_710",
       Subsystem::type(),
       {{"HAS_NSS", &Board::HAS_NSS},
        {"HAS_CRYPTO", &Board::HAS_CRYPTO},
        {"NSC_CFG_0", &Board::NSC_CFG_0},
        {"NSC_CFG_1", &Board::NSC_CFG_1},
        {"DISABLE_GATING", &Board::DISABLE_GATING},
        {"QRMPPCEXP_DIS0", &Board::QRMPPCEXP_DIS0},
        {"QRMPPCEXP_DIS1", &Board::QRMPPCEXP_DIS1},
        {"QRMPPCEXP_DIS2", &Board::QRMPPCEXP_DIS2},
        {"QRMPPCEXP_DIS3", &Board::QRMPPCEXP_DIS3},
        {"QLTPPCEXP_DIS0", &Board::QLTPPCEXP_DIS0},
        {"QLTPPCEXP_DIS1", &Board::QLTPPCEXP_DIS1},
        {"QLTPPCEXP_DIS2", &Board::QLTPPCEXP_DIS2},
        {"QLTPPCEXP_DIS3", &Board::QLTPPCEXP_DIS3},
        {"kestr3_systemcontrol.cpu0wait", &Board::cpu0wait}}},
      {"kalu2_secure_control_register_block",
       KALU2_SecureCtrl::type(),
       {{"NSC_CFG_0", &Board::NSC_CFG_0},
        {"NSC_CFG_1", &Board::NSC_CFG_1},
        {"DISABLE_GATING", &Board::DISABLE_GATING},
        {"platform_type",
         [](const Board& board) { return board.config_type == 0 ? 0 : board.config_type + 3; }}}},
      {"kalu2_mpc_kestr3_ssram1", KESTR_MemoryProtectionController::type(),
       protects(1023, {"DISABLE_GATING",
                       [](const Board& board) { return board.DISABLE_GATING || board.config_type == 0; }})},
      {"mpc_kestr3_ssram2", KESTR_MemoryProtectionController::type(),
       protects(255, {"DISABLE_GATING", &Board::DISABLE_GATING})},
      {"mpc_kestr3_ssram3", KESTR_MemoryProtectionController::type(),
       protects(255, {"DISABLE_GATING", &Board::DISABLE_GATING})},
      {"qlt_ppc_kestr3_expansion0", KESTR_PeripheralProtectionController::type(),
       protects(&Board::QLTPPCEXP_DIS0)},
      {"qlt_ppc_kestr3_expansion1", KESTR_PeripheralProtectionController::type(),
       protects(&Board::QLTPPCEXP_DIS1)},
      {"qrm_ppc_kestr3_expansion0", KESTR_PeripheralProtectionController::type(),
       protects(&Board::QRMPPCEXP_DIS0)},
      {"qrm_ppc_kestr3_expansion1", KESTR_PeripheralProtectionController::type(),
       protects(&Board::QRMPPCEXP_DIS1)},
      {"qrm_ppc_kestr3_expansion2", KESTR_PeripheralProtectionController::type(),
       protects(&Board::QRMPPCEXP_DIS2)},
      {"exclusive_monitor_decoder", tq::BusDecoder::type()},
      {"exclusive_monitor_switch_extra_psram_kalu2", TQBusRouter::type()},
      {"exclusive_monitor_decoder_kalu2", tq::BusDecoder::type()},
      {"kestr3_customer_ext_decoder", tq::BusDecoder::type()},
      {"exclusive_monitor_decode_extra_psram_kalu2", tq::BusDecoder::type()},
      {"exclusive_squasher", TQBusExclusiveSquasher::type()},
      {"exclusive_monitor_psram", tq::TQBusExclusiveMonitor::type(), kMatchesWidth},
      {"exclusive_monitor_zbtsram2", tq::TQBusExclusiveMonitor::type(), kMatchesWidth},
      {"kalu2_exclusive_monitor_zbtsram1", tq::TQBusExclusiveMonitor::type(), kMatchesWidth},
      {"kalu2_exclusive_monitor_zbtsram2", tq::TQBusExclusiveMonitor::type(), kMatchesWidth},
      {"dma0_securitymodifier", SecurityModifier::type(), modifiesSecurity()},
      {"dma1_securitymodifier", SecurityModifier::type(), modifiesSecurity()},
      {"dma2_securitymodifier", SecurityModifier::type(), modifiesSecurity()},
      {"dma3_securitymodifier", SecurityModifier::type(), modifiesSecurity()},
      {"dma0_idau_labeller", LabellerIdauSecurity::type()},
      {"dma1_idau_labeller", LabellerIdauSecurity::type()},
      {"dma2_idau_labeller", LabellerIdauSecurity::type()},
      {"dma3_idau_labeller", LabellerIdauSecurity::type()},
      {"dma0", QD903_DMAC::type()},
      {"dma1", QD903_DMAC::type()},
      {"dma2", QD903_DMAC::type()},
      {"dma3", QD903_DMAC::type()},
      {"platform_bus_switch", TQBusRouter::type()},
      {"config_switch_dma0", TQBusRouter::type()},
      {"config_switch_dma1", TQBusRouter::type()},
      {"kalu2_busdecoder", tq::BusDecoder::type()},
      {"kestr3_busdecoder", tq::BusDecoder::type()},
      {"mem_switch_extra_psram_kalu2", TQBusRouter::type()},
      {"kalu2_extra_psram_busdecoder", tq::BusDecoder::type()},
      {"dbgen_or_gate", OrGate::type()},
      {"niden_or_gate", OrGate::type()},
      {"spiden_or_gate", OrGate::type()},
      {"spniden_or_gate", OrGate::type()},
      {"cpu_wait_or_gate_0", OrGate::type()},
      {"nmi_or_gate", OrGate::type()},
      {"signal_router", SignalRouter::type(), {{"platform_type", 3}}},
  };
}

std::vector<kt::Wire> wireRows() {
  return {
      // Clocks
      {"master_clock", "clockdivider.clk_in"},
      {"master_clock", "clock50Hz.clk_in"},
      {"master_clock", "drx_710.master_clock"},
      {"clock50Hz.clk_out", "kalu2_visualisation.clock_50Hz"},
      {"clockdivider.clk_out", "kalu2_talax_dualtimer.clock"},
      {"clockdivider.clk_out", "kalu2_timer{0..1}.clock"},
      {"clockdivider.clk_out", "talax_watchdog.clk_in"},
      {"clockdivider.clk_out", "qs417_ssp_kalu2.clk"},
      {"clockdivider.clk_out", "qs417_ssp_kalu2.clkin"},
      {"clockdivider.clk_out", "UART{0..2}.clock"},
      {"clockdivider.clk_out", "talax_sysctrl.clk_in"},
      {"clockdivider.clk_out", "fpga_sysctrl.clock"},
      {"clockdivider.clk_out", "smsc_91c111.clock"},
      {"clockdivider.clk_out", "dma{0..3}.clk_in"},
      {"ticks", "kalu2_visualisation.ticks"},

      // Resets and processor control
      {"po_reset", &Board::powerOnReset},
      {"warm_reset", &Board::warmReset},
      {"talax_watchdog.reset_out", "talax_sysctrl.wdogreset"},
      {"talax_watchdog.reset_out", "po_reset"},
      {"fpga_sysctrl.LCD_RESET", "kalu2_lcd.LCD_RESET"},
      {"GPIO_connection_test.warm_reset_test", "drx_710.warm_reset"},
      {"GPIO_connection_test.cpu_halt_test", "cpu_halt_test"},
      {"drx_710.po_reset_pulsed[0]", "po_reset_pulsed[0]"},
      {"drx_710.cpu_prequest", "cpu_prequest"},
      {"drx_710.warm_reset_pulsed", "warm_reset_pulsed"},
      {"drx_710.po_reset_out", "po_reset_out"},
      {"drx_710.warm_reset_out", "warm_reset_out"},
      {"kalu2_secure_control_register_block.cpuwait_out[0]", "cpu_wait_or_gate_0.input[0]"},
      {"drx_710.cpuwait_out[0]", "cpu_wait_or_gate_0.input[1]"},
      {"cpu_wait_or_gate_0.output", "cpuwait_out[0]"},
      {"drx_710.initsvtor[0]", "initsvtor[0]"},
      {"sysresetreq[0]", "drx_710.sysresetreq[0]"},
      {"lockup[0]", "drx_710.lockup[0]"},
      {"external_warm_reset_request", "drx_710.external_warm_reset_request"},
      {"po_reset", "drx_710.po_reset"},
      {"warm_reset", "drx_710.warm_reset"},

      // Interrupts. Lines are forwarded, not combined: the last change wins.
      {"talax_watchdog.irq_out", "nmi_or_gate.input[0]"},
      {"drx_710.NMI", "nmi_or_gate.input[1]"},
      {"nmi_or_gate.output", "NMI"},
      {"GPIO_connection_test.ext_nmi_test", "NMI"},
      {"kalu2_timer{0..1}.irq_out", "signal_router.timer_{0..1}"},
      {"kalu2_talax_dualtimer.irq_out{0..1}", "signal_router.dual_timer"},
      {"qs417_ssp_kalu2.intr", "signal_router.lcd"},
      {"UART0.rxInt", "signal_router.uart0_rx"},
      {"UART0.txInt", "signal_router.uart0_tx"},
      {"UART1.rxInt", "signal_router.uart1_rx"},
      {"UART1.txInt", "signal_router.uart1_tx"},
      {"UART2.rxInt", "signal_router.uart2_rx"},
      {"UART2.txInt", "signal_router.uart2_tx"},
      {"UART0.txOvrInt", "uart_overflows_or_gate.input[0]"},
      {"UART0.rxOvrInt", "uart_overflows_or_gate.input[1]"},
      {"UART1.txOvrInt", "uart_overflows_or_gate.input[2]"},
      {"UART1.rxOvrInt", "uart_overflows_or_gate.input[3]"},
      {"UART2.txOvrInt", "uart_overflows_or_gate.input[4]"},
      {"UART2.rxOvrInt", "uart_overflows_or_gate.input[5]"},
      {"uart_overflows_or_gate.output", "signal_router.uart_overflow_combined"},
      {"GPIO{0..3}.GPIO_Intr", "signal_router.gpio_{0..3}"},
      {"GPIO0.GPIO_Intr", "gpio_0_or_2.input[0]"},
      {"GPIO2.GPIO_Intr", "gpio_0_or_2.input[1]"},
      {"gpio_0_or_2.output", "signal_router.gpio_0_2"},
      {"GPIO1.GPIO_Intr", "gpio_1_or_3.input[0]"},
      {"GPIO2.GPIO_Intr", "gpio_1_or_3.input[1]"},
      {"gpio_1_or_3.output", "signal_router.gpio_1_3"},
      {"smsc_91c111.intr", "signal_router.ethernet"},
      {"dma{0..3}.intr", "signal_router.dma_{0..3}_combined"},
      {"dma{0..3}.interr", "signal_router.dma_{0..3}_err"},
      {"dma{0..3}.inttc", "signal_router.dma_{0..3}_tc"},
      {"kalu2_secure_control_register_block.SecureErrorIRQ", "signal_router.secure_error"},
      {"signal_router.IRQ0[*]", "IRQ0[*]"},
      {"drx_710.IRQ0[*]", "IRQ0[*]"},

      // Serial lines, display, user input, network
      {"UART{0..2}.serial_out", "telnetterminal{0..2}.serial"},
      {"VGA_interface.VGA_memory", "kalu2_visualisation.VGA_RAM"},
      {"VGA_interface.LEDS", "kalu2_visualisation.LEDS"},
      {"VGA_interface.DIP_switches", "kalu2_visualisation.DIP_switches"},
      {"fpga_sysctrl.FPGA_BUTTON", "kalu2_visualisation.FPGA_user_Buttons"},
      {"fpga_sysctrl.FPGA_LED", "kalu2_visualisation.FPGA_LED"},
      {"qs417_ssp_kalu2.rx_dma_port", "kalu2_lcd.lcd_dma"},
      {"qs417_ssp_kalu2.txd", "kalu2_lcd.rxData"},
      {"kalu2_lcd.txData", "qs417_ssp_kalu2.rxd"},
      {"kalu2_lcd.LCD", "kalu2_visualisation.LCD"},
      {"fpga_sysctrl.LCD_CS", "kalu2_lcd.LCD_CS"},
      {"touchscreen_interface.TouchX", "kalu2_visualisation.TouchY"},
      {"touchscreen_interface.TouchY", "kalu2_visualisation.TouchX"},
      {"touchscreen_interface.TouchPenDown", "kalu2_visualisation.TouchPenDown"},
      {"GPIO{0..1}.GPIO_Out", "GPIO_connection_test.GPIO{0..1}_Out"},
      {"smsc_91c111.eth", "hostbridge.eth"},
      {"smsc_91c111.state", "hostbridge.state"},

      // Debug authentication: either control block can open it.
      {"kalu2_secure_control_register_block.dbgen_out", "dbgen_or_gate.input[0]"},
      {"kalu2_secure_control_register_block.niden_out", "niden_or_gate.input[0]"},
      {"kalu2_secure_control_register_block.spiden_out", "spiden_or_gate.input[0]"},
      {"kalu2_secure_control_register_block.spniden_out", "spniden_or_gate.input[0]"},
      {"drx_710.dbgen_out", "dbgen_or_gate.input[1]"},
      {"drx_710.niden_out", "niden_or_gate.input[1]"},
      {"drx_710.spiden_out", "spiden_or_gate.input[1]"},
      {"drx_710.spniden_out", "spniden_or_gate.input[1]"},
      {"dbgen_or_gate.output", "dbgen_out"},
      {"niden_or_gate.output", "niden_out"},
      {"spiden_or_gate.output", "spiden_out"},
      {"spniden_or_gate.output", "spniden_out"},

      // The DMA controllers' ways into the bus: labelled, then checked.
      {"dma{0..3}.tqbus0_m", "dma{0..3}_idau_labeller.tqbus_s"},
      {"dma{0..3}_idau_labeller.tqbus_m", "dma{0..3}_securitymodifier.tqbus_s"},
      {"dma{0..3}_idau_labeller.idau", "idau"},
      {"idau_invalidate_region", "dma{0..3}_idau_labeller.idau_invalidate_region"},
      {"dma{0..1}_securitymodifier.tqbus_m", "config_switch_dma{0..1}.tqbus_s"},
      {"dma{2..3}_securitymodifier.tqbus_m", "drx_710.dma_tqbus_s"},
      {"config_switch_dma0.tqbus_m[0]", "exclusive_monitor_decoder.tqbus_s"},
      {"config_switch_dma0.tqbus_m[1]", "drx_710.dma_tqbus_s"},
      {"config_switch_dma1.tqbus_m[0]", "exclusive_monitor_decoder.tqbus_s"},
      {"config_switch_dma1.tqbus_m[1]", "drx_710.dma_tqbus_s"},
      {"config_switch_dma{0..1}.control", "filter_config_type"},
      {"drx_710.dma{0..3}_secure", "dma{0..3}_securitymodifier.convertToSecure"},
      {"dma{0..3}_securitymodifier.irq", "drx_710.msc_in[0..3]"},
      {"dma{0..3}_securitymodifier.irq", "kalu2_secure_control_register_block.msc_in[0..3]"},
      {"GPIO_connection_test.ext_irq_test[10]", "drx_710.ppc_in[23]"},
      {"GPIO_connection_test.ext_irq_test[9]", "drx_710.mpc_in[31]"},
      {"GPIO_connection_test.ext_irq_test[11]", "drx_710.msc_in[15]"},

      // The processor's way to the memories and devices
      {"filter_config_type", &Board::routeByMemoryMap},
      {"filter_extra_psram_kalu2", &Board::routeExtraMemory},
      {"tqbus", "platform_bus_switch.tqbus_s"},
      {"platform_bus_switch.tqbus_m[0]", "kalu2_secure_control_register_block.mem_gating_filter_in"},
      {"platform_bus_switch.tqbus_m[1]", "drx_710.tqbus_s"},
      {"platform_bus_switch.control", "filter_config_type"},
      {"kalu2_secure_control_register_block.mem_gating_filter_out", "exclusive_monitor_decoder.tqbus_s"},
      {"exclusive_monitor_switch_extra_psram_kalu2.tqbus_m[0]",
       "exclusive_monitor_decode_extra_psram_kalu2.tqbus_s"},
      {"exclusive_monitor_switch_extra_psram_kalu2.tqbus_m[1]", "exclusive_monitor_decoder_kalu2.tqbus_s"},
      {"exclusive_monitor_switch_extra_psram_kalu2.control", "filter_extra_psram_kalu2"},
      {"exclusive_squasher.tqbus_m", "tqbusdecoder.tqbus_s"},
      {"mem_switch_extra_psram_kalu2.tqbus_m[0]", "kalu2_extra_psram_busdecoder.tqbus_s"},
      {"mem_switch_extra_psram_kalu2.tqbus_m[1]", "kalu2_busdecoder.tqbus_s"},
      {"mem_switch_extra_psram_kalu2.control", "filter_extra_psram_kalu2"},
      {"exclusive_monitor_psram.tqbus_m", "tqbusdecoder.tqbus_s"},
      {"kalu2_mpc_kestr3_ssram1.tqbus_m", "kalu2_exclusive_monitor_zbtsram1.tqbus_s"},
      {"kalu2_exclusive_monitor_zbtsram1.tqbus_m", "ssram1.tqbus"},
      {"kalu2_exclusive_monitor_zbtsram2.tqbus_m", "ssram2.tqbus"},
      {"drx_710.customer_ext_tqbus_m", "kestr3_customer_ext_decoder.tqbus_s"},
      {"mpc_kestr3_ssram{2..3}.tqbus_m", "exclusive_monitor_zbtsram2.tqbus_s"},
      {"exclusive_monitor_zbtsram2.tqbus_m", "ssram2.tqbus"},
      {"qltp_s", "kestr3_busdecoder.tqbus_s"},

      // What stands behind the peripheral protection controllers
      {"qlt_ppc_kestr3_expansion0.tqbus_m[0]", "VGA_interface.tqbus"},
      {"qlt_ppc_kestr3_expansion0.tqbus_m[1..4]", "GPIO{0..3}.tqbus"},
      {"qlt_ppc_kestr3_expansion1.tqbus_m[0..3]", "dma{0..3}.tqbus_s"},
      {"qrm_ppc_kestr3_expansion0.tqbus_m[1..2]", "mpc_kestr3_ssram{2..3}.config_tqbus_s"},
      {"qrm_ppc_kestr3_expansion1.tqbus_m[0]", "stub_spi0.tqbus"},
      {"qrm_ppc_kestr3_expansion1.tqbus_m[1]", "qs417_ssp_kalu2.tqbus"},
      {"qrm_ppc_kestr3_expansion1.tqbus_m[2]", "stub_spi2.tqbus"},
      {"qrm_ppc_kestr3_expansion1.tqbus_m[5..7]", "UART{0..2}.tqbus"},
      {"qrm_ppc_kestr3_expansion1.tqbus_m[8..9]", "stub{0..1}.tqbus"},
      {"qrm_ppc_kestr3_expansion1.tqbus_m[10]", "touchscreen_interface.tqbus"},
      {"qrm_ppc_kestr3_expansion1.tqbus_m[11]", "stub_i2c1.tqbus"},
      {"qrm_ppc_kestr3_expansion2.tqbus_m[0]", "VGA_interface.leds"},
      {"qrm_ppc_kestr3_expansion2.tqbus_m[1]", "stub_i2s.tqbus"},
      {"qrm_ppc_kestr3_expansion2.tqbus_m[2]", "fpga_sysctrl.tqBus"},

      // Security: attribution queries, and the protection controllers' settings and alarms
      {"kalu2_secure_control_register_block.idau", "idau"},
      {"drx_710.idau", "idau"},
      {"idau_invalidate_region", "drx_710.idau_invalidate_region"},
      {"idau_invalidate_region", "qlt_ppc_kestr3_expansion{0..1}.idau_invalidate_region"},
      {"idau_invalidate_region", "qrm_ppc_kestr3_expansion{0..2}.idau_invalidate_region"},
      {"kalu2_mpc_kestr3_ssram1.mpc_irq", "kalu2_secure_control_register_block.mpc_in[16]"},
      {"mpc_kestr3_ssram{2..3}.mpc_irq", "drx_710.mpc_in[17..18]"},
      {"qlt_ppc_kestr3_expansion{0..1}.ppc_irq", "drx_710.ppc_in[20..21]"},
      {"qrm_ppc_kestr3_expansion{0..2}.ppc_irq", "drx_710.ppc_in[4..6]"},
      {"drx_710.security_resp", "qlt_ppc_kestr3_expansion{0..1}.cfg_sec_resp"},
      {"drx_710.security_resp", "qrm_ppc_kestr3_expansion{0..2}.cfg_sec_resp"},
      {"drx_710.qltnsppcexp_value[0..1]", "qlt_ppc_kestr3_expansion{0..1}.cfg_nonsec"},
      {"drx_710.qltpppcexp_value[0..1]", "qlt_ppc_kestr3_expansion{0..1}.cfg_ap"},
      {"drx_710.qrmnsppcexp_value[0..2]", "qrm_ppc_kestr3_expansion{0..2}.cfg_nonsec"},
      {"drx_710.qrmpppcexp_value[0..2]", "qrm_ppc_kestr3_expansion{0..2}.cfg_ap"},
  };
}

/// Each memory and device has a second, secure address 0x10000000 higher.
std::vector<kt::AddressRange> rangeRows() {
  return {
      // The board's own memory map, up to "kalu2_peripherals".
      {"exclusive_monitor_decoder", 0x00000000, 0xFFFFFFFF, "exclusive_monitor_decoder_kalu2.tqbus_s"},
      {"exclusive_monitor_decoder", 0x22000000, 0x22FFFFFF,
       "exclusive_monitor_switch_extra_psram_kalu2.tqbus_s", 0x22000000},
      {"exclusive_monitor_decoder", 0x40200000, 0x402FFFFF, "exclusive_monitor_psram.tqbus_s", 0x40200000},
      {"exclusive_monitor_decoder", 0x50200000, 0x502FFFFF, "exclusive_monitor_psram.tqbus_s", 0x50200000},
      {"exclusive_monitor_decoder", 0x00000000, 0x007FFFFF, "kalu2_mpc_kestr3_ssram1.tqbus_s"},
      {"exclusive_monitor_decoder", 0x00400000, 0x007FFFFF, "kalu2_mpc_kestr3_ssram1.tqbus_s"},
      {"exclusive_monitor_decoder", 0x10000000, 0x107FFFFF, "kalu2_mpc_kestr3_ssram1.tqbus_s"},
      {"exclusive_monitor_decoder", 0x10400000, 0x107FFFFF, "kalu2_mpc_kestr3_ssram1.tqbus_s"},
      {"exclusive_monitor_decoder_kalu2", 0x00000000, 0xFFFFFFFF, "exclusive_squasher.tqbus_s"},
      {"exclusive_monitor_decoder_kalu2", 0x21000000, 0x21FFFFFF, "exclusive_monitor_psram.tqbus_s",
       0x21000000},
      {"exclusive_monitor_decoder_kalu2", 0x20000000, 0x207FFFFF, "kalu2_exclusive_monitor_zbtsram2.tqbus_s",
       0x20000000},
      {"exclusive_monitor_decoder_kalu2", 0x20400000, 0x207FFFFF, "kalu2_exclusive_monitor_zbtsram2.tqbus_s",
       0x20000000},
      {"exclusive_monitor_decoder_kalu2", 0x30000000, 0x307FFFFF, "kalu2_exclusive_monitor_zbtsram2.tqbus_s",
       0x20000000},
      {"exclusive_monitor_decoder_kalu2", 0x30400000, 0x307FFFFF, "kalu2_exclusive_monitor_zbtsram2.tqbus_s",
       0x20000000},
      {"exclusive_monitor_decode_extra_psram_kalu2", 0x22000000, 0x22FFFFFF,
       "exclusive_monitor_psram.tqbus_s", 0x22000000},
      {"tqbusdecoder", 0x00000000, 0xFFFFFFFF, "kalu2_busdecoder.tqbus_s"},
      {"tqbusdecoder", 0x22000000, 0x22FFFFFF, "mem_switch_extra_psram_kalu2.tqbus_s", 0x22000000},
      {"tqbusdecoder", 0x60000000, 0x60FFFFFF, "PSRAM_J3.tqbus"},
      {"kalu2_busdecoder", 0x21000000, 0x21FFFFFF, "PSRAM.tqbus", 0x21000000},
      {"kalu2_busdecoder", 0x40000000, 0x4113FFFF, "kalu2_peripherals.tqbus_s"},
      {"kalu2_busdecoder", 0x50000000, 0x5113FFFF, "kalu2_peripherals.tqbus_s"},
      {"kalu2_busdecoder", 0x58007000, 0x5800BFFF, "kalu2_secure_control_register_block.tqbus_secure_kalu2"},
      {"kalu2_busdecoder", 0x48007000, 0x48007FFF,
       "kalu2_secure_control_register_block.tqbus_nonsecure_kalu2"},
      {"kalu2_extra_psram_busdecoder", 0x22000000, 0x22FFFFFF, "PSRAM.tqbus", 0x22000000},
      {"kalu2_peripherals", 0x00000000, 0x00000FFF, "kalu2_timer0.tqbus"},
      {"kalu2_peripherals", 0x00001000, 0x00001FFF, "kalu2_timer1.tqbus"},
      {"kalu2_peripherals", 0x00002000, 0x00002FFF, "kalu2_talax_dualtimer.tqbus"},
      {"kalu2_peripherals", 0x00004000, 0x00004FFF, "UART0.tqbus"},
      {"kalu2_peripherals", 0x00005000, 0x00005FFF, "UART1.tqbus"},
      {"kalu2_peripherals", 0x00006000, 0x00006FFF, "UART2.tqbus"},
      {"kalu2_peripherals", 0x00008000, 0x00008FFF, "talax_watchdog.tqbus_s"},
      {"kalu2_peripherals", 0x00010000, 0x00010FFF, "GPIO0.tqbus"},
      {"kalu2_peripherals", 0x00011000, 0x00011FFF, "GPIO1.tqbus"},
      {"kalu2_peripherals", 0x00012000, 0x00012FFF, "GPIO2.tqbus"},
      {"kalu2_peripherals", 0x00013000, 0x00013FFF, "GPIO3.tqbus"},
      {"kalu2_peripherals", 0x00018000, 0x00018FFF, "dma0.tqbus_s"},
      {"kalu2_peripherals", 0x00019000, 0x00019FFF, "dma1.tqbus_s"},
      {"kalu2_peripherals", 0x0001F000, 0x0001FFFF, "talax_sysctrl.tqbus"},
      {"kalu2_peripherals", 0x00021000, 0x00021FFF, "qs417_ssp_kalu2.tqbus"},
      {"kalu2_peripherals", 0x00022000, 0x00022FFF, "touchscreen_interface.tqbus"},
      {"kalu2_peripherals", 0x00023000, 0x00024FFF, "kalu2_audio.tqbus"},
      {"kalu2_peripherals", 0x00028000, 0x00028FFF, "fpga_sysctrl.tqBus"},
      {"kalu2_peripherals", 0x0002F000, 0x0002FFFF, "VGA_interface.leds"},
      {"kalu2_peripherals", 0x00200000, 0x002FFFFF, "smsc_91c111.tqbus"},
      {"kalu2_peripherals", 0x01000000, 0x0113FFFF, "VGA_interface.tqbus"},
      // What the embedded subsystem leaves to the board.
      {"kestr3_customer_ext_decoder", 0x28000000, 0x281FFFFF, "mpc_kestr3_ssram2.tqbus_s", 0x28000000},
      {"kestr3_customer_ext_decoder", 0x28200000, 0x283FFFFF, "mpc_kestr3_ssram3.tqbus_s", 0x28200000},
      {"kestr3_customer_ext_decoder", 0x38000000, 0x381FFFFF, "mpc_kestr3_ssram2.tqbus_s", 0x28000000},
      {"kestr3_customer_ext_decoder", 0x38200000, 0x383FFFFF, "mpc_kestr3_ssram3.tqbus_s", 0x28200000},
      {"kestr3_customer_ext_decoder", 0x58007000, 0x58007FFF, "qrm_ppc_kestr3_expansion0.tqbus_s[0]"},
      {"kestr3_customer_ext_decoder", 0x58008000, 0x58008FFF, "qrm_ppc_kestr3_expansion0.tqbus_s[1]"},
      {"kestr3_customer_ext_decoder", 0x58009000, 0x58009FFF, "qrm_ppc_kestr3_expansion0.tqbus_s[2]"},
      {"kestr3_customer_ext_decoder", 0x40100000, 0x4113FFFF, "kestr3_busdecoder.tqbus_s", 0x40100000},
      {"kestr3_customer_ext_decoder", 0x50100000, 0x5113FFFF, "kestr3_busdecoder.tqbus_s", 0x50100000},
      {"kestr3_customer_ext_decoder", 0x42000000, 0x420FFFFF, "kestr3_busdecoder.tqbus_s", 0x42000000},
      {"kestr3_customer_ext_decoder", 0x52000000, 0x520FFFFF, "kestr3_busdecoder.tqbus_s", 0x52000000},
      // The expansion peripherals, from 0x40100000 and 0x50100000 on, each behind its protection controller.
      {"kestr3_peripherals_expansion1", 0x00F00000, 0x0103FFFF, "qlt_ppc_kestr3_expansion0.tqbus_s[0]"},
      {"kestr3_peripherals_expansion1", 0x00000000, 0x00000FFF, "qlt_ppc_kestr3_expansion0.tqbus_s[1]"},
      {"kestr3_peripherals_expansion1", 0x00001000, 0x00001FFF, "qlt_ppc_kestr3_expansion0.tqbus_s[2]"},
      {"kestr3_peripherals_expansion1", 0x00002000, 0x00002FFF, "qlt_ppc_kestr3_expansion0.tqbus_s[3]"},
      {"kestr3_peripherals_expansion1", 0x00003000, 0x00003FFF, "qlt_ppc_kestr3_expansion0.tqbus_s[4]"},
      {"kestr3_peripherals_expansion1", 0x00010000, 0x00010FFF, "qlt_ppc_kestr3_expansion1.tqbus_s[0]"},
      {"kestr3_peripherals_expansion1", 0x00011000, 0x00011FFF, "qlt_ppc_kestr3_expansion1.tqbus_s[1]"},
      {"kestr3_peripherals_expansion1", 0x00012000, 0x00012FFF, "qlt_ppc_kestr3_expansion1.tqbus_s[2]"},
      {"kestr3_peripherals_expansion1", 0x00013000, 0x00013FFF, "qlt_ppc_kestr3_expansion1.tqbus_s[3]"},
      {"kestr3_peripherals_expansion1", 0x00100000, 0x00100FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[5]"},
      {"kestr3_peripherals_expansion1", 0x00101000, 0x00101FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[6]"},
      {"kestr3_peripherals_expansion1", 0x00102000, 0x00102FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[7]"},
      {"kestr3_peripherals_expansion1", 0x00103000, 0x00103FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[8]"},
      {"kestr3_peripherals_expansion1", 0x00104000, 0x00104FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[9]"},
      {"kestr3_peripherals_expansion1", 0x00105000, 0x00105FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[0]"},
      {"kestr3_peripherals_expansion1", 0x00106000, 0x00106FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[1]"},
      {"kestr3_peripherals_expansion1", 0x00107000, 0x00107FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[10]"},
      {"kestr3_peripherals_expansion1", 0x00108000, 0x00108FFF, "qrm_ppc_kestr3_expansion1.tqbus_s[11]"},
      {"kestr3_peripherals_expansion1", 0x00109000, 0x0010DFFF, "qrm_ppc_kestr3_expansion1.tqbus_s[2]"},
      {"kestr3_peripherals_expansion1", 0x00200000, 0x00200FFF, "qrm_ppc_kestr3_expansion2.tqbus_s[0]"},
      {"kestr3_peripherals_expansion1", 0x00201000, 0x00201FFF, "qrm_ppc_kestr3_expansion2.tqbus_s[1]"},
      {"kestr3_peripherals_expansion1", 0x00202000, 0x00202FFF, "qrm_ppc_kestr3_expansion2.tqbus_s[2]"},
      {"kestr3_peripherals_expansion1", 0x01F00000, 0x01FFFFFF, "smsc_91c111.tqbus"},
      // The processor's peripheral bus, and the expansion peripherals for everybody else.
      {"kestr3_busdecoder", 0x28000000, 0x2FFFFFFF, "expansion_warning_memory.tqbus"},
      {"kestr3_busdecoder", 0x38000000, 0x3FFFFFFF, "expansion_warning_memory.tqbus"},
      {"kestr3_busdecoder", 0x40100000, 0x4FFFFFFF, "expansion_warning_memory.tqbus"},
      {"kestr3_busdecoder", 0x50100000, 0xDFFFFFFF, "expansion_warning_memory.tqbus"},
      {"kestr3_busdecoder", 0xE0100000, 0xEFFFFFFF, "expansion_warning_memory.tqbus"},
      {"kestr3_busdecoder", 0xF0100000, 0xFFFFFFFF, "expansion_warning_memory.tqbus"},
      {"kestr3_busdecoder", 0x40100000, 0x4113FFFF, "kestr3_peripherals_expansion1.tqbus_s"},
      {"kestr3_busdecoder", 0x50100000, 0x5113FFFF, "kestr3_peripherals_expansion1.tqbus_s"},
      {"kestr3_busdecoder", 0x42000000, 0x420FFFFF, "kestr3_peripherals_expansion1.tqbus_s", 0x01F00000},
      {"kestr3_busdecoder", 0x52000000, 0x520FFFFF, "kestr3_peripherals_expansion1.tqbus_s", 0x01F00000},
  };
}

}  // namespace

const kt::ComponentType& Board::type() {
  static const kt::ComponentType type{.name = "ZEP_KALU2_Ombra_DRX_710_Board",
                                      .description = "KALU2 DUT",
                                      .kind = "System",
                                      .parameters = parameterRows(),
                                      .ports = portRows(),
                                      .children = childRows(),
                                      .wires = wireRows(),
                                      .addressRanges = rangeRows(),
                                      .make = kt::make<Board>};
  return type;
}
