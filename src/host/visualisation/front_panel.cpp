#include "host/visualisation/front_panel.h"

#include <utility>

#include "framework/text.h"

using std::chrono::milliseconds;

namespace {

constexpr uint32_t kBlack = Visualisation::mapColour(0, 0, 0);
constexpr uint32_t kGrey = Visualisation::mapColour(192, 192, 192);
constexpr uint32_t kSwitchBlock = Visualisation::mapColour(0, 0, 255);
constexpr uint32_t kSwitch = Visualisation::mapColour(200, 200, 200);

// Places on the panel, which begins above the window's upper edge.
constexpr VisRect kPanel{0, -8, 640, 517};
constexpr VisRect kControls{40, 20, 560, 49};
constexpr VisRect kSwitches{150, 40, 71, 16};
constexpr VisRect kCounters{406, 20, 234, 15};
constexpr VisRect kRateLimit{400, 50, 90, 9};
constexpr VisRect kConsole{40, 87, 560, 280};
constexpr VisRect kButton0{50, 30, 18, 9}, kButton1{50, 50, 18, 9};
constexpr int kImageX = 64, kImageY = 386;
constexpr VisRect kDisplay{160, 517, FrontPanel::kDisplayWidth, FrontPanel::kDisplayHeight};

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

FrontPanel::FrontPanel(PanelState& state, std::unique_ptr<Visualisation> window)
    : state_(state),
      window_(std::move(window)),
      panel_(window_->createRenderRegion()),
      display_(window_->createRenderRegion()),
      buttons_{window_->createPushButtonRegion(), window_->createPushButtonRegion()},
      ledOn_(window_->loadBitmap("led_on.bmp")),
      ledOff_(window_->loadBitmap("led_off.bmp")) {
  window_->setBackground(window_->loadBitmap("KALU2_panel.bmp"), 0, 0);
  window_->configureWindow(640, 777);
  panel_->setRect(kPanel);
  display_->setRect(kDisplay);
  panel_->fillRect(kBlack, kControls);

  const struct {
    VisRect rect;
    uint32_t key;
  } buttons[] = {{kButton0, kKey0}, {kButton1, kKey1}};
  const VisBitmap up = window_->loadBitmap("button0.bmp"), pushed = window_->loadBitmap("button0_pushed.bmp");
  for (size_t i = 0; i < std::size(buttons); ++i) {
    buttons_[i]->setRect(buttons[i].rect.movedBy(kPanel.x, kPanel.y));
    buttons_[i]->setKeyCode(buttons[i].key);
    buttons_[i]->setVisible(true);
    buttons_[i]->setHighlightImage(up);
    buttons_[i]->setPressedImage(pushed);
    buttons_[i]->setNormalImage(up);
  }
  label(50, 20, 18, "PB0");
  label(50, 40, 18, "PB1");
  label(100, 20, 30, "LED 0");
  label(100, 40, 30, "LED 1");
  label(150, 30, 72, "MCC switches");
  label(250, 30, 78, "MCC user LEDs");
}

// ---- What the target draws

void FrontPanel::setDisplayPixel(int x, int y, uint32_t colour) {
  const VisRect pixel{x, y + 10, 1, 1};  // below the display's edge
  display_->fillRect(colour, pixel);
  display_->invalidate(pixel);
}

void FrontPanel::setImagePixel(int x, int y, uint32_t colour) {
  const VisRect pixel{kImageX + x, kImageY + y, 1, 1};
  panel_->fillRect(colour, pixel);
  panel_->invalidate(pixel);
}

void FrontPanel::print(char character) {
  if (character != '\n') console_.back() += character;
  if (character == '\n' || console_.back().size() == kConsoleColumns) console_.emplace_back();
  if (console_.size() > kConsoleLines) console_.pop_front();
  consoleChanged_ = true;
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
  label(400, 20, 72, showsRates_ ? "Instr / sec:" : "Total Instr:");
  label(400, 35, 72, showsRates_ ? "Perf Index :" : "Total Time :");
  label(478, 20, 90, groupDigits(showsRates_ ? instructionsPerSecond_ : instructions));
  label(478, 35, 90,
        showsRates_ ? kt::formatText("%01.2f", performanceIndex_) : formatTime(runTime_.count() / 1000));
  label(400, 50, 84, state_.limitsRate ? "Rate Limit ON " : "Rate Limit OFF");
  const auto led = [this](bool on) { return on ? ledOn_ : ledOff_; };
  for (int i = 0; i < 8; ++i) panel_->drawBitmap(led(state_.leds >> i & 1), 250 + 15 * i, 40);
  for (int i = 0; i < 2; ++i) panel_->drawBitmap(led(state_.userLeds >> i & 1), 100, 30 + 20 * i);
  drawSwitches();
  if (std::exchange(consoleChanged_, false)) drawConsole();
}

void FrontPanel::measure(uint64_t instructions, milliseconds simulatedTime) {
  const auto passed = std::chrono::duration_cast<milliseconds>(Clock::now() - measured_);
  if (passed < milliseconds(500)) return;
  measured_ += passed;
  const uint64_t executed = instructions - std::exchange(lastInstructions_, instructions);
  const milliseconds simulated = simulatedTime - std::exchange(lastSimulated_, simulatedTime);
  instructionsPerSecond_ = executed * 1000 / passed.count();
  performanceIndex_ = executed ? static_cast<double>(simulated.count()) / passed.count() : 0;
  if (executed) runTime_ += passed;
}

void FrontPanel::label(int x, int y, int width, std::string_view text) {
  const VisRect rect{x, y, width, kTextHeight};
  panel_->fillRect(kBlack, rect);
  panel_->drawText(kGrey, kBlack, text, x, y);
  panel_->invalidate(rect);
}

void FrontPanel::drawSwitches() {
  panel_->fillRect(kSwitchBlock, kSwitches);
  for (int i = 0; i < 8; ++i) {
    const bool on = state_.switches >> i & 1;
    panel_->fillRect(kSwitch, {kSwitches.x + 9 * i, kSwitches.y + (on ? 0 : 8), 8, 8});
  }
  panel_->invalidate(kSwitches);
}

void FrontPanel::drawConsole() {
  panel_->fillRect(kBlack, kConsole);
  int y = kConsole.y;
  for (const std::string& line : console_) {
    panel_->drawText(kGrey, kBlack, line, 80, y);
    y += kTextHeight;
  }
  panel_->invalidate(kConsole);
}

// ---- What the user does

bool FrontPanel::handleEvents(milliseconds simulatedTime) {
  for (VisEvent event; window_->pollEvent(event);) {
    Contact* const button = event.keyCode == kKey0   ? &state_.buttons[0]
                            : event.keyCode == kKey1 ? &state_.buttons[1]
                                                     : nullptr;
    switch (event.type) {
      case VisEventType::KeyDown:
        if (button) button->press(simulatedTime);
        break;
      case VisEventType::KeyUp:
        if (button) button->release();
        break;
      case VisEventType::MouseDown:
        press(event, simulatedTime);
        break;
      case VisEventType::MouseMove:
        if (event.region == display_.get()) point(event);
        break;
      case VisEventType::MouseUp:
        state_.pen.release();
        break;
      case VisEventType::Quit:
        return false;
      case VisEventType::None:
        break;
    }
  }
  return true;
}

void FrontPanel::press(const VisEvent& event, milliseconds simulatedTime) {
  if (event.region == display_.get()) {
    point(event);
    state_.pen.press(simulatedTime);
  } else if (kSwitches.contains(event.x, event.y)) {
    const uint8_t bit = 1 << (event.x - kSwitches.x) / 9;
    const bool on = event.y - kSwitches.y < 8;
    state_.switches = on ? state_.switches | bit : state_.switches & ~bit;
  } else if (kRateLimit.contains(event.x, event.y)) {
    state_.limitsRate = !state_.limitsRate;
  } else if (kCounters.contains(event.x, event.y)) {
    showsRates_ = !showsRates_;
  }
}

/// The touch screen answers in the units of its converter.
void FrontPanel::point(const VisEvent& event) {
  state_.touchX = 3740 - 11 * event.x;
  state_.touchY = 15 * event.y + 300;
}
