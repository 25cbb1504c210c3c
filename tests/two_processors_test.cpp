// Two processors: this board has one, but people build their own chips from its parts.
//
// - Below 0x40000000, a processor has its own memories and the controllers in processor/interrupts.h.
//   Accesses from 0x40100000 to 0x47ffffff, and from 0x50100000 to 0x57ffffff, leave it at `qltp_m`, all
//   others at `tqbus_m`.
// - Atomic instructions trap unless there is a TQBusExclusiveMonitor in front of the memory.
// - Each processor needs a `master_id`, and an option of its own for its program: `-a board.cpu1=FILE`.
//   With a wildcard, only the first one gets the file into its memory.
// - Processors can be 100 us apart. If yours often wait for each other, `-Q 1000` makes this 10 us.
// - To connect boards, make them children of one table. Platform::type() can also be a child.
#include <algorithm>
#include <array>
#include <fstream>
#include <string>
#include <vector>

#include "bus/bus_slave.h"
#include "bus/register_bank.h"
#include "foundations/test_folder.h"
#include "platform/processor_model.h"
#include "runtime/platform_module.h"
#include "runtime/simulation_fixture.h"
#include "time/clock_divider.h"
#include "time/master_clock.h"

namespace {

/// Counts how often each processor has written to a register. With another register, they can interrupt the
/// second one.
struct Chip final : kt::WroughtComponent {
  static const kt::ComponentType& type() {
    const kt::ComponentType& processor = processorModel("ZURN_Pexim-K7");
    static const kt::ComponentType type{
        .name = "Chip",
        .ports = {{"wake", &Chip::wake}},
        .children = {{"cpu0", processor, {{"master_id", 0}}},
                     {"cpu1", processor, {{"master_id", 1}}},
                     {"second", kt::MasterClock::type()},
                     {"clock", kt::ClockDivider::type(), {{"mul", 25'000'000}}},
                     {"busslave", tq::BusSlave::type(), {{"size", 0x1000}}}},
        .wires = {{"second.clk_out", "clock.clk_in"},
                  {"clock.clk_out", "cpu{0..1}.clk_in"},
                  {"cpu{0..1}.tqbus_m", "busslave.tqbus_s"},
                  {"busslave.device", &Chip::registers},
                  {"wake", "cpu1.irq[0]"}},
        .registers = {{0, "COUNT", kt::writes(&Chip::count), ""},
                      {4, "WAKE", kt::writes(&Chip::wakeSecond), ""}},
        .make = kt::make<Chip>};
    return type;
  }
  using WroughtComponent::WroughtComponent;

  void count(uint32_t) {
    ++counts[registers.accessAttributes().masterId];
    farthest = std::max(farthest, std::abs(counts[0] - counts[1]));
  }
  void wakeSecond(uint32_t) { wake.drive(true); }

  tq::RegisterBank registers{*this};
  kt::Signal wake;
  static inline std::array<int, 2> counts{};
  static inline int farthest = 0;
};

struct TwoProcessors : scx::Simulation {
  TwoProcessors() : Simulation({{"QN_SCX_DISABLE_BANNER", "1"}}) {}
};

TEST_F(TwoProcessors, RunAheadOfEachOtherByOneQuantum) {
  const kt::TestFolder folder;
  // Both sleep. The timer wakes the first one, which at once wakes the other. Then each writes to COUNT every
  // two cycles.
  const std::vector<uint32_t> programs[] = {
      {0x60000537, 0x020042b7, 0x3e800313, 0x0062a023, 0x0002a223,  // TIMER_COMPARE = 1000
       0x08000313, 0x30431073, 0x10500073, 0x00a52223,              // wait_for_interrupt(); WAKE = 1
       0x00a52023, 0xffdff06f},
      {0x60000537, 0x0c0002b7, 0x00100313, 0x0062a223, 0x0c0022b7,              // enable_interrupt(0)
       0x00200313, 0x0062a023, 0x40000313, 0x00131313, 0x30431073, 0x10500073,  // wait_for_interrupt()
       0x00a52023, 0xffdff06f}};
  scx::SimulationEngine::create("chip", *controller);
  auto module = std::make_unique<scx::PlatformModule>("chip", Chip::type());
  auto& engine = scx::getSimulationEngine();
  for (const int i : {0, 1}) {
    const std::string processor = "cpu" + std::to_string(i), file = folder / processor;
    std::ofstream(file).write(reinterpret_cast<const char*>(programs[i].data()), 4 * programs[i].size());
    engine.loadData(processor.c_str(), file, "0x10000000");
  }
  const auto end = scheduler->createTimer("end", [&] { return engine.requestShutdown(), 0; });
  end->set(10'000'000'000);
  sc_core::sc_start();
  module.reset();
  scx::SimulationEngine::destroy();
  EXPECT_GT(Chip::counts[1], 100'000);
  EXPECT_LE(Chip::farthest, 1251) << "100 us";
}

}  // namespace
