#include "host/visualisation/kalu2_visualisation.h"

#include <algorithm>

#include "clocks/clock_timer.h"
#include "framework/tasks.h"

using std::chrono::milliseconds;

namespace {

constexpr uint32_t kTicks = 5;  // of the 50 Hz clock
constexpr milliseconds kPeriod{100};

tq::Tx_Result accept(auto transaction) { return transaction.record->finish(tq::Tx_Result::OK); }

}  // namespace

const kt::ComponentType& KALU2_Visualisation::type() {
  using Self = KALU2_Visualisation;
  static const kt::ComponentType type{
      .name = "KALU2_Visualisation",
      .description = "Display window for KALU2 using Visualisation library.",
      .parameters = {{"rate_limit-enable", &Self::rateLimitEnable, true, "Rate limit simulation."},
                     {"disable-visualisation", &Self::disableVisualisation, false, "Enable/disable visualisation"},
                     {"window_title", &Self::window_title, "CLCD %cpu%", "Window title (%cpu% is replaced by cpu_name)"},
                     {"cpu_name", &Self::cpu_name, "", "CPU name displayed in window title"}},
      .ports = {kt::ownPort<kt::ClockSignal>("clock_50Hz"),
                {"LEDS", &Self::LEDS},
                {"DIP_switches", &Self::DIP_switches},
                {"VGA_RAM", &Self::VGA_RAM},
                {"FPGA_user_Buttons", &Self::FPGA_user_Buttons},
                {"FPGA_LED", &Self::FPGA_LED},
                {"LCD", &Self::LCD},
                kt::ownPort<kt::InstructionCount>("ticks"),
                {"TouchX", &Self::TouchX},
                {"TouchY", &Self::TouchY},
                {"TouchPenDown", &Self::TouchPenDown}},
      .children = {{"timer", kt::ClockTimer::type()}},
      .wires = {{"clock_50Hz", "timer.clk_in"},
                {&Self::timer, "timer.timer_control"},
                {"timer.timer_callback", &Self::limitRate}},
      .make = kt::make<Self>};
  return type;
}

void KALU2_Visualisation::onBuilt() {
  LEDS.setValue.addBinding([this](uint32_t value) { leds_ = value & 0xFF; });
  LEDS.getValue.addBinding([this] { return leds_; });
  for (auto* input : {&DIP_switches, &FPGA_user_Buttons, &TouchX, &TouchY, &TouchPenDown}) {
    input->getValue.addBinding([] { return 0u; });
  }
  LCD.getValue.addBinding([] { return uint64_t{0}; });
  for (auto* access : {&VGA_RAM.read, &VGA_RAM.debugRead}) access->addBinding(accept<tq::ReadTransaction>);
  for (auto* access : {&VGA_RAM.write, &VGA_RAM.debugWrite}) access->addBinding(accept<tq::WriteTransaction>);
}

void KALU2_Visualisation::onReset(int) {
  lastCall_ = Clock::now();
  timer.set(kTicks);
}

uint32_t KALU2_Visualisation::limitRate() {
  const Clock::time_point now = Clock::now();
  const auto passed = std::chrono::duration_cast<milliseconds>(now - lastCall_);
  lastCall_ = now;
  if (!rateLimitEnable) return kTicks;
  // A long halt of the host isn't caught up in full.
  ahead_ = std::clamp(ahead_ - std::min(passed, milliseconds(1000)) + kPeriod, milliseconds(-1000), milliseconds(500));
  // Clients are served meanwhile.
  if (ahead_ > milliseconds(0)) kt::TaskQueue::instance().serveUntil([] { return false; }, now + ahead_);
  return kTicks;
}
