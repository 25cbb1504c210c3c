#include "peripherals/signals/signal_router.h"

namespace {

constexpr uint8_t kNone = 0xFF;
enum Processors { Both, First, Second };

}  // namespace

/// An input, and the line that it drives on each of the four kinds of platform.
struct SignalRouter::Input {
  const char* name;
  uint8_t lines[4];
  Processors processors = Both;
};

const SignalRouter::Input SignalRouter::kInputs[] = {
    {"uart0_rx", {0, 32, 32, 32}},
    {"uart0_tx", {1, 33, 33, 33}},
    {"uart1_rx", {2, 34, 34, 34}},
    {"uart1_tx", {3, 35, 35, 35}},
    {"uart2_rx", {4, 36, 36, 36}},
    {"uart2_tx", {5, 37, 37, 37}},
    {"gpio_0_2", {6, kNone, kNone, kNone}},
    {"gpio_1_3", {7, kNone, kNone, kNone}},
    {"gpio_0", {kNone, 68, 68, 68}},
    {"gpio_1", {kNone, 69, 69, 69}},
    {"gpio_2", {kNone, 70, 70, 70}},
    {"gpio_3", {17, 71, 71, 71}},
    {"uart3_rx", {18, 39, 39, 39}},
    {"uart3_tx", {19, 40, 40, 40}},
    {"uart4_rx", {20, 41, 41, 41}},
    {"uart4_tx", {21, 42, 42, 42}},
    {"uart5_rx", {kNone, 124, 124, 124}},
    {"uart5_tx", {kNone, 125, 125, 125}},
    {"rtc", {kNone, kNone, kNone, kNone}},
    {"timer_0", {8, 3, 3, 3}},
    {"timer_1", {9, 4, 4, 4}},
    {"dual_timer", {10, 5, 5, 5}},
    {"nebu_timer0", {kNone, kNone, kNone, 80}},
    {"nebu_timer1", {kNone, kNone, kNone, 81}},
    {"nebu_timer2", {kNone, kNone, kNone, 82}},
    {"nebu_timer3", {kNone, kNone, kNone, 83}},
    {"nebu_timer4", {kNone, kNone, kNone, 84}},
    {"nebu_timer5", {kNone, kNone, kNone, 85}},
    {"nebu_timer6", {kNone, kNone, kNone, 86}},
    {"nebu_timer7", {kNone, kNone, kNone, 87}},
    {"lcd", {11, 52, 52, 52}},
    {"uart_overflow_combined", {12, 47, 47, 47}},
    {"ethernet", {13, 48, 48, 48}},
    {"audio_i2s", {14, 49, 49, 49}},
    {"touch_screen", {15, 50, 50, 50}},
    {"spi_0", {48, 51, 51, 51}},
    {"dma_0_err", {kNone, 56, 56, 56}},
    {"dma_0_tc", {kNone, 57, 57, 57}},
    {"dma_0_combined", {52, 58, 58, 58}},
    {"dma_1_err", {kNone, 59, 59, 59}},
    {"dma_1_tc", {kNone, 60, 60, 60}},
    {"dma_1_combined", {53, 61, 61, 61}},
    {"dma_2_err", {kNone, 62, 62, 62}},
    {"dma_2_tc", {kNone, 63, 63, 63}},
    {"dma_2_combined", {kNone, 64, 64, 64}},
    {"dma_3_err", {kNone, 65, 65, 65}},
    {"dma_3_tc", {kNone, 66, 66, 66}},
    {"dma_3_combined", {kNone, 67, 67, 67}},
    {"secure_error", {54, kNone, kNone, kNone}},
    {"watchdog_ns_reset_req", {kNone, 0, 0, 0}},
    {"watchdog_ns_interrupt", {kNone, 1, 1, 1}},
    {"s32k_timer", {kNone, 2, 2, 2}},
    {"timer0", {kNone, kNone, 3, 3}},
    {"timer1", {kNone, kNone, 4, 4}},
    {"timer2", {kNone, kNone, 5, 5}},
    {"mhu0_to_cpu0", {kNone, 6, 6, 6}, First},
    {"mhu0_to_cpu1", {kNone, 6, 6, 6}, Second},
    {"mhu1_to_cpu0", {kNone, 7, 7, 7}, First},
    {"mhu1_to_cpu1", {kNone, 7, 7, 7}, Second},
    {"lockwell", {kNone, kNone, 8, 8}},
    {"mpc_combined", {kNone, 9, 9, 9}},
    {"ppc_combined", {kNone, 10, 10, 10}},
    {"msc_combined", {kNone, 11, 11, 11}},
    {"bridge_error_combined", {kNone, 12, 12, 12}},
    {"mgmt_ppu", {kNone, kNone, 14, 14}},
    {"sys_ppu", {kNone, kNone, 15, 15}},
    {"cpu0_ppu", {kNone, kNone, 16, 16}},
    {"cpu1_ppu", {kNone, kNone, 17, 17}},
    {"cpu0dbg_ppu", {kNone, kNone, 18, 18}},
    {"cpu1dbg_ppu", {kNone, kNone, 19, 19}},
    {"crypt_ppu", {kNone, kNone, 20, 20}},
    {"fenwa_ppu", {kNone, kNone, 21, 21}},
    {"ram0_ppu", {kNone, kNone, 22, 22}},
    {"ram1_ppu", {kNone, kNone, 23, 23}},
    {"ram2_ppu", {kNone, kNone, 24, 24}},
    {"ram3_ppu", {kNone, kNone, 25, 25}},
    {"timer3", {kNone, kNone, 27, 27}},
};

const kt::ComponentType& SignalRouter::type() {
  static const kt::ComponentType type = [] {
    kt::ComponentType type{.name = "SignalRouter",
                           .description = "Signal router",
                           .kind = "Other",
                           .version = "unreleased",
                           .debugVersion = "0.0.2479",
                           .parameters = {{"platform_type",
                                           &SignalRouter::platform_type,
                                           0,
                                           {0, 3},
                                           "0:KALU2/KALU3 ; 1:KESTR Kit ; 2:DRX-610/DRX-710 ; 3:TULP"}},
                           .ports = {{"IRQ0", &SignalRouter::IRQ0}, {"IRQ1", &SignalRouter::IRQ1}},
                           .make = kt::make<SignalRouter>};
    for (const Input& input : kInputs) {
      type.ports.push_back(kt::ownPort<kt::Signal>(input.name));
      type.wires.push_back({input.name, [&input](SignalRouter& router, kt::Signal::State state) {
                              router.forward(input, state);
                            }});
    }
    return type;
  }();
  return type;
}

void SignalRouter::forward(const Input& input, kt::Signal::State state) {
  const uint32_t line = input.lines[platform_type];
  if (line == kNone) return;
  if (input.processors != Second) IRQ0[line].setValue(state);
  if (input.processors != First) IRQ1[line].setValue(state);
}
