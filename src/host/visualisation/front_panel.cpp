#include "host/visualisation/front_panel.h"

#include <algorithm>
#include <cstddef>

#include "foundations/text.h"

using std::chrono::milliseconds;

namespace {

constexpr uint32_t kBlack = 0, kGrey = 0xC0C0C0;
constexpr uint32_t kSwitchBlock = 0x0000FF, kSwitch = 0xC8C8C8;

// Places in the window.
constexpr Rect kWindow{0, 0, 640, 777};
constexpr Rect kControls{40, 12, 560, 49};
constexpr Rect kSwitches{150, 32, 71, 16};
constexpr Rect kCounters{406, 12, 234, 15};
constexpr Rect kRateLimit{400, 42, 90, 9};
constexpr Rect kConsole{40, 79, 560, 280};
constexpr Rect kButtons[] = {{50, 22, 18, 9}, {50, 42, 18, 9}};
constexpr int kImageX = 64, kImageY = 378;
constexpr Rect kDisplay{160, 517, FrontPanel::kDisplayWidth, FrontPanel::kDisplayHeight};

constexpr SDL_Scancode kKeys[][2] = {{SDL_SCANCODE_0, SDL_SCANCODE_KP_0},  // they press the buttons, too
                                     {SDL_SCANCODE_1, SDL_SCANCODE_KP_1}};

constexpr size_t kConsoleLines = 28, kConsoleColumns = 77;
constexpr int kTextHeight = 10;

std::string groupDigits(uint64_t number) {
  std::string text = std::to_string(number);
  for (int place = static_cast<int>(text.size()) - 3; place > 0; place -= 3) text.insert(place, 1, ',');
  return text;
}

std::string formatTime(int64_t seconds) {
  const int s = seconds % 60, m = seconds / 60 % 60, h = seconds / 3600 % 24, d = seconds / 86400;
  if (d > 0) return kt::formatText("%dd, %d:%d:%d", d, h, m, s);
  if (h > 0) return kt::formatText("%2d:%02d:%02d", h, m, s);
  if (m > 0) return kt::formatText("%dm %02ds", m, s);
  return kt::formatText("%ds", s);
}

}  // namespace

FrontPanel::FrontPanel(PanelState& state)
    : state_(state),
      picture_(kWindow.width, kWindow.height),
      led_{Picture::load("led_off.bmp"), Picture::load("led_on.bmp")},
      button_{Picture::load("button0.bmp"), Picture::load("button0_pushed.bmp")} {
  picture_.draw(Picture::load("KALU2_panel.bmp"), 0, 0);
  picture_.fill(kControls, kBlack);
  picture_.fill(kConsole, kBlack);
  label(50, 12, 18, "PB0");
  label(50, 32, 18, "PB1");
  label(100, 12, 30, "LED 0");
  label(100, 32, 30, "LED 1");
  label(150, 22, 72, "MCC switches");
  label(250, 22, 78, "MCC user LEDs");
}

// ---- What the target draws

void FrontPanel::setDisplayPixel(int x, int y, uint32_t colour) {
  picture_.fill({kDisplay.x + x, kDisplay.y + 10 + y, 1, 1}, colour);  // below the display's edge
}

void FrontPanel::setImagePixel(int x, int y, uint32_t colour) {
  picture_.fill({kImageX + x, kImageY + y, 1, 1}, colour);
}

void FrontPanel::print(char character) {
  if (character != '\n') console_.back() += character;
  if (character == '\n' || console_.back().size() == kConsoleColumns) console_.emplace_back();
  if (console_.size() > kConsoleLines) console_.pop_front();
}

// ---- Drawing

void FrontPanel::restart(uint64_t instructions, milliseconds simulatedTime) {
  measured_ = Clock::now();
  lastInstructions_ = instructions;
  lastSimulated_ = simulatedTime;
  runTime_ = milliseconds(0);
  instructionsPerSecond_ = 0;
  performanceIndex_ = 0;
  refresh(instructions, simulatedTime);
}

void FrontPanel::refresh(uint64_t instructions, milliseconds simulatedTime) {
  measure(instructions, simulatedTime);
  label(400, 12, 72, showsRates_ ? "Instr / sec:" : "Total Instr:");
  label(400, 27, 72, showsRates_ ? "Perf Index :" : "Total Time :");
  label(478, 12, 122, groupDigits(showsRates_ ? instructionsPerSecond_ : instructions));
  label(478, 27, 90,
        showsRates_ ? kt::formatText("%01.2f", performanceIndex_) : formatTime(runTime_.count() / 1000));
  label(400, 42, 84, state_.limitsRate ? "Rate Limit ON " : "Rate Limit OFF");
  for (int i = 0; i < 8; ++i) drawState(250 + 15 * i, 32, led_, state_.leds >> i & 1);
  for (int i = 0; i < 2; ++i) {
    drawState(100, 22 + 20 * i, led_, state_.userLeds >> i & 1);
    drawState(kButtons[i].x, kButtons[i].y, button_, state_.buttons[i].isPressed(simulatedTime));
  }
  drawSwitches();
  int y = kConsole.y;
  for (const std::string& line : console_) {
    label(80, y, 480, line);
    y += kTextHeight;
  }
}

void FrontPanel::measure(uint64_t instructions, milliseconds simulatedTime) {
  const auto passed = std::chrono::duration_cast<milliseconds>(Clock::now() - measured_);
  if (passed < milliseconds(500)) return;
  measured_ += passed;
  const uint64_t before = std::exchange(lastInstructions_, instructions);
  const uint64_t executed = instructions - std::min(instructions, before);  // a restore can reduce them
  const milliseconds simulated = simulatedTime - std::exchange(lastSimulated_, simulatedTime);
  instructionsPerSecond_ = executed * 1000 / passed.count();
  performanceIndex_ = executed ? static_cast<double>(simulated.count()) / passed.count() : 0;
  if (executed) runTime_ += passed;
}

/// Whether the content of this place has changed.
bool FrontPanel::isNew(int x, int y, std::string_view content) {
  const auto [place, added] = contents_.try_emplace({x, y});
  if (!added && place->second == content) return false;
  place->second = content;
  return true;
}

void FrontPanel::label(int x, int y, int width, std::string_view text) {
  if (!isNew(x, y, text)) return;
  picture_.fill({x, y, width, kTextHeight}, kBlack);
  picture_.drawText(text, x, y + 1, kGrey);
}

void FrontPanel::drawState(int x, int y, const Picture (&pictures)[2], bool state) {
  if (isNew(x, y, state ? "on" : "off")) picture_.draw(pictures[state], x, y);
}

void FrontPanel::drawSwitches() {
  if (!isNew(kSwitches.x, kSwitches.y, std::to_string(state_.switches))) return;
  picture_.fill(kSwitches, kSwitchBlock);
  for (int i = 0; i < 8; ++i) {
    const bool on = state_.switches >> i & 1;
    picture_.fill({kSwitches.x + 9 * i, kSwitches.y + (on ? 0 : 8), 8, 8}, kSwitch);
  }
}

// ---- What the user does

void FrontPanel::handle(const SDL_Event& event, milliseconds simulatedTime) {
  switch (event.type) {
    case SDL_KEYDOWN:
    case SDL_KEYUP:
      for (size_t i = 0; i < std::size(kKeys); ++i) {
        if (!std::ranges::count(kKeys[i], event.key.keysym.scancode)) continue;
        event.type == SDL_KEYDOWN ? state_.buttons[i].press(simulatedTime) : state_.buttons[i].release();
      }
      break;
    case SDL_MOUSEBUTTONDOWN:
      release();  // if another mouse button was held
      press(event.button.x, event.button.y, simulatedTime);
      break;
    case SDL_MOUSEBUTTONUP:
      release();
      break;
    case SDL_MOUSEMOTION:  // a held pen stays on the display, and a short touch stays in its place
      if (held_ ? held_ == &state_.pen
                : !state_.pen.isPressed(simulatedTime) && kDisplay.contains(event.motion.x, event.motion.y))
        movePen(event.motion.x, event.motion.y);
      break;
  }
}

void FrontPanel::press(int x, int y, milliseconds simulatedTime) {
  for (size_t i = 0; i < std::size(kButtons); ++i) {
    if (kButtons[i].contains(x, y)) held_ = &state_.buttons[i];
  }
  if (kDisplay.contains(x, y)) {
    held_ = &state_.pen;
    movePen(x, y);
  }
  if (held_) held_->press(simulatedTime);

  if (kSwitches.contains(x, y)) {
    const uint8_t bit = 1 << (x - kSwitches.x) / 9;
    const bool on = y - kSwitches.y < 8;
    state_.switches = on ? state_.switches | bit : state_.switches & ~bit;
  } else if (kRateLimit.contains(x, y)) {
    state_.limitsRate = !state_.limitsRate;
  } else if (kCounters.contains(x, y)) {
    showsRates_ = !showsRates_;
  }
}

void FrontPanel::release() {
  if (held_) std::exchange(held_, nullptr)->release();
}

/// Sets the touched point, in the units of the touch screen's converter.
void FrontPanel::movePen(int x, int y) {
  state_.touchX = 3740 - 11 * std::clamp(x - kDisplay.x, 0, kDisplay.width - 1);
  state_.touchY = 15 * std::clamp(y - kDisplay.y, 0, kDisplay.height - 1) + 300;
}
