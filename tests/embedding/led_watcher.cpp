// An example to copy: a program with a board inside. A module of its own prints the board's two user LEDs,
// and ends the run after three seconds of simulated time.
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <systemc>

#include "platform/top.h"
#include "runtime/initialize.h"
#include "runtime/platform_module.h"
#include "runtime/simcontroller.h"
#include "runtime/simulation_engine.h"

namespace {

struct LedWatcher final : sc_core::sc_module {
  SC_CTOR(LedWatcher) { SC_THREAD(watch); }

  void watch() {
    eslapi::KUMO& processor = *scx::getSimulationEngine().targets().find("cpu0")->debugView;
    for (int count = 0; count < 12; ++count) {
      wait(250, sc_core::SC_MS);
      uint8_t leds = 0;
      uint32_t bytes = 0;
      processor.KUMOMemRead({.location = {.addr = 0x50302000}}, 1, 1, &leds, &bytes, false);
      std::cout << sc_core::sc_time_stamp() << ": " << (leds & 1) << (leds >> 1) << std::endl;
    }
    sc_core::sc_stop();
  }
};

}  // namespace

int sc_main(int argc, char* argv[]) {
  setenv("QUARNEL_DISABLE_TA", "1", 0);  // otherwise, a built-in plug-in slows the processor down
  const auto controller = scx::makeSimController();
  scx::scx_initialize("LED watcher", *controller);
  scx::PlatformModule board("ZEP_KALU2_Ombra_DRX_710", Platform::type());
  LedWatcher watcher("watcher");

  auto& engine = scx::getSimulationEngine();
  engine.setParameter("zep_kalu2_board.kalu2_visualisation.rate_limit-enable", "0");
  if (argc > 1) engine.loadApplicationAll(argv[1]);
  sc_core::sc_start();
  if (engine.getModelErrorCount() > 0) return EXIT_FAILURE;
  const auto& ends = engine.getModelExitRecords();
  return ends.empty() ? EXIT_SUCCESS : ends.back().exitCode;
}
