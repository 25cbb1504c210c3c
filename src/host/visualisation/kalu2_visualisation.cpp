#include "host/visualisation/kalu2_visualisation.h"

#include <algorithm>
#include <utility>

#include "foundations/tasks.h"
#include "time/clock_timer.h"

using std::chrono::milliseconds, std::chrono::nanoseconds;
using namespace std::chrono_literals;

namespace {

// The lead over real time is calculated after every period. In between, the simulation often waits a little.
constexpr milliseconds kPeriod = 100ms;
constexpr uint32_t kTicksPerPeriod = 5;  // of the 50 Hz clock
// In simulated seconds. If this depended on the host's clock or on clients, so would the program's
// interrupts.
constexpr double kPaceInterval = 0.0005;
constexpr milliseconds kLead = 1ms;  // the simulation only waits if it is further ahead of real time
// If something arrives during a wait, the board answers at once, unless it is further ahead than this.
constexpr milliseconds kMostLead = 5ms;

/// The switches are connected in reverse order.
uint8_t reverseBits(uint8_t bits) {
  uint8_t reversed = 0;
  for (int i = 0; i < 8; ++i) reversed |= (bits >> i & 1) << (7 - i);
  return reversed;
}

tq::Tx_Result accept(auto transaction) { return transaction.record->finish(tq::Tx_Result::OK); }

}  // namespace

const kt::ComponentType& KALU2_Visualisation::type() {
  using Self = KALU2_Visualisation;
  static const kt::ComponentType type{
      .name = "KALU2_Visualisation",
      .description = "Display window for KALU2 using Visualisation library.",
      .parameters = {{"rate_limit-enable", [](Self& self) -> bool& { return self.state_.limitsRate; }, true,
                      "Rate limit simulation."},
                     {"disable-visualisation", &Self::disableVisualisation, false,
                      "Enable/disable visualisation"},
                     {"window_title", &Self::window_title, "CLCD %cpu%",
                      "Window title (%cpu% is replaced by cpu_name)"},
                     {"cpu_name", &Self::cpu_name, "", "CPU name displayed in window title"}},
      .ports = {{"gui_callback", &Self::gui_callback},
                {"clock_50Hz", &Self::clock_50Hz},
                {"LEDS", &Self::LEDS},
                {"DIP_switches", &Self::DIP_switches},
                {"VGA_RAM", &Self::VGA_RAM},
                {"FPGA_user_Buttons", &Self::FPGA_user_Buttons},
                {"FPGA_LED", &Self::FPGA_LED},
                {"LCD", &Self::LCD},
                {"ticks", &Self::ticks},
                {"TouchX", &Self::TouchX},
                {"TouchY", &Self::TouchY},
                {"TouchPenDown", &Self::TouchPenDown}},
      .children = {{"idler",
                    GUIPoll::type(),
                    {{"has_gui", [](const Self& self) { return self.wantsWindow(); }}}},
                   {"timer", kt::ClockTimer::type()}},
      .wires = {{"idler.gui_callback", "gui_callback"},
                {"gui_callback", &Self::updateWindow},
                {"clock_50Hz", "timer.clk_in"},
                {&Self::timer, "timer.timer_control"},
                {"timer.timer_callback", &Self::limitRate},
                {"LEDS", [](Self& self, uint32_t value) { self.state_.leds = value; }},
                {"LEDS", [](Self& self) -> uint32_t { return self.state_.leds; }},
                {"FPGA_LED", [](Self& self, uint32_t value) { self.state_.userLeds = value & 3; }},
                {"DIP_switches", [](Self& self) -> uint32_t { return reverseBits(self.state_.switches); }},
                {"FPGA_user_Buttons", &Self::userButtons},
                {"TouchX", [](Self& self) -> uint32_t { return self.state_.touchX; }},
                {"TouchY", [](Self& self) -> uint32_t { return self.state_.touchY; }},
                {"TouchPenDown",
                 [](Self& self) -> uint32_t { return self.state_.pen.isPressed(self.simulatedTime()); }},
                {"LCD", &Self::drawDisplay},
                {"LCD", [](Self&) { return uint64_t{0}; }},
                {"VGA_RAM.write", &Self::writeVGA},
                {"VGA_RAM.debugWrite", [](Self&, tq::WriteTransaction write) { return accept(write); }},
                {"VGA_RAM.read", [](Self&, tq::ReadTransaction read) { return accept(read); }},
                {"VGA_RAM.debugRead", [](Self&, tq::ReadTransaction read) { return accept(read); }}},
      .make = kt::make<Self>};
  return type;
}

void KALU2_Visualisation::onInit() {
  if (!wantsWindow()) return;
  std::string title = window_title;
  constexpr std::string_view kName = "%cpu%";
  if (const size_t place = title.find(kName); place != title.npos)
    title.replace(place, kName.size(), cpu_name);
  panel_.emplace(state_);
  const Picture& picture = panel_->picture();
  window_.emplace(std::move(title), picture.width(), picture.height(),
                  [this](const SDL_Event& event) { handle(event); });
}

void KALU2_Visualisation::onReset(int) {
  startPeriod(Clock::now());
  timer.set(kTicksPerPeriod);
  if (panel_) panel_->restart(ticks.getValue(), simulatedTime());
}

// ---- The window

void KALU2_Visualisation::updateWindow() {
  if (!window_) return;
  panel_->refresh(ticks.getValue(), simulatedTime());
  window_->update(panel_->picture());
}

void KALU2_Visualisation::handle(const SDL_Event& event) {
  if (BoardWindow::isClosedBy(event)) return quit();
  panel_->handle(event, simulatedTime());
}

uint32_t KALU2_Visualisation::userButtons() const {
  const auto& [first, second] = state_.buttons;
  return first.isPressed(simulatedTime()) | second.isPressed(simulatedTime()) << 1;
}

/// Draws a pixel of the display: x, y and the colour have 16 bits each.
void KALU2_Visualisation::drawDisplay(uint64_t pixel) {
  const int x = pixel >> 32 & 0xFFFF, y = pixel >> 16 & 0xFFFF, colour = pixel & 0xFFFF;
  const bool wasInside =
      std::exchange(drawsInside_, x < FrontPanel::kDisplayWidth && y < FrontPanel::kDisplayHeight);
  if (drawsInside_ && panel_) {
    panel_->setDisplayPixel(x, y, (colour & 0xF800) << 8 | (colour & 0x7E0) << 5 | (colour & 0x1F) << 3);
  }
  if (wasInside && !drawsInside_)  // only for the first of several such pixels
    printMessage(kt::MessageLevel::Warning, "OUT OF RANGE - LCD write x:%d y:%d data:%x", x, y, colour);
}

/// The lower part of the memory is a console that takes characters; the upper one holds an image of 512 x 128
/// pixels with 12 bits of colour.
tq::Tx_Result KALU2_Visualisation::writeVGA(tq::WriteTransaction transaction) {
  const uint64_t address = transaction.address, data = transaction.writtenData();
  if (!panel_) return accept(transaction);
  if (address <= 0xFFFF) {
    if (const char character = static_cast<char>(data)) panel_->print(character);
  } else if (address >= 0x100000 && address <= 0x1FFFFF) {
    panel_->setImagePixel(address >> 2 & 0x1FF, address >> 11 & 0x7F,
                          (data & 0xF00) << 12 | (data & 0xF0) << 8 | (data & 0xF) << 4);
  }
  return accept(transaction);
}

// ---- Real time

milliseconds KALU2_Visualisation::simulatedTime() const {
  return milliseconds(kt::ticksToCycles(scheduler_.getCurrentTime(), 1000, scheduler_));
}

void KALU2_Visualisation::startPeriod(Clock::time_point now) {
  lastCall_ = now;
  lastSimulatedTime_ = simulatedTime();
  if (state_.limitsRate) pace_->set(0);
}

uint32_t KALU2_Visualisation::limitRate() {
  const Clock::time_point now = Clock::now();
  // After a long halt of the host, the simulation doesn't catch up completely.
  const nanoseconds passed = std::min<nanoseconds>(now - lastCall_, 1s);
  ahead_ = state_.limitsRate ? std::clamp<nanoseconds>(ahead_ - passed + kPeriod, -1s, 500ms) : 0s;
  startPeriod(now);
  return kTicksPerPeriod;
}

/// Waits until real time has caught up with simulated time, so often that nobody notices the steps.
uint64_t KALU2_Visualisation::waitForRealTime() {
  if (!state_.limitsRate) return 0;
  const Clock::time_point due = lastCall_ + ahead_ + (simulatedTime() - lastSimulatedTime_);
  if (due > Clock::now() + kLead) {
    // Serves clients during the wait, which ends if one of them pauses the simulation.
    auto& tasks = kt::TaskQueue::instance();
    const auto isStopping = [&] { return tasks.isStopping(); };
    int checks = 0;  // one at the start, and one after anything that arrives
    tasks.serveUntil([&] { return isStopping() || ++checks > 1; }, due);
    tasks.serveUntil(isStopping, due - kMostLead);
  }
  return kt::secondsToTicks(kPaceInterval, scheduler_);
}
