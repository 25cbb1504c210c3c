// The picture of the board: LEDs, switches, buttons and counters, a text console with an image below it, and
// the display with its touch screen.
#pragma once

#include <SDL2/SDL.h>

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "host/visualisation/picture.h"

/// A button, or the pen on the touch screen. Even a short click lasts until software has time to notice it.
class Contact {
 public:
  void press(std::chrono::milliseconds simulatedTime) {
    if (std::exchange(isDown_, true)) return;  // a key repeats while it is held
    lastsUntil_ = simulatedTime + std::chrono::milliseconds(60);
  }
  void release() { isDown_ = false; }
  bool isPressed(std::chrono::milliseconds simulatedTime) const {
    return isDown_ || simulatedTime < lastsUntil_;
  }

 private:
  bool isDown_ = false;
  std::chrono::milliseconds lastsUntil_{0};
};

/// What the target shows and what the user has set. It also exists without a window.
struct PanelState {
  uint8_t leds = 0;
  uint8_t userLeds = 0;
  uint8_t switches = 0;
  Contact buttons[2], pen;
  uint32_t touchX = 0, touchY = 0;
  bool limitsRate = true;
};

class FrontPanel {
 public:
  static constexpr int kDisplayWidth = 320, kDisplayHeight = 260;

  explicit FrontPanel(PanelState& state);

  Picture& picture() { return picture_; }

  // What the target draws.
  void setDisplayPixel(int x, int y, uint32_t colour);
  void setImagePixel(int x, int y, uint32_t colour);
  void print(char character);

  /// Restarts the counters, and draws everything.
  void restart(uint64_t instructions, std::chrono::milliseconds simulatedTime);
  /// Draws the state, and the counters for what the target has done so far.
  void refresh(uint64_t instructions, std::chrono::milliseconds simulatedTime);
  /// Updates the state after an event of the user.
  void handle(const SDL_Event& event, std::chrono::milliseconds simulatedTime);

 private:
  using Clock = std::chrono::steady_clock;

  void press(int x, int y, std::chrono::milliseconds simulatedTime);
  void release();
  void movePen(int x, int y);
  bool isNew(int x, int y, std::string_view content);
  void label(int x, int y, int width, std::string_view text);
  void drawState(int x, int y, const Picture (&pictures)[2], bool state);
  void drawSwitches();
  void measure(uint64_t instructions, std::chrono::milliseconds simulatedTime);

  PanelState& state_;
  Picture picture_;                                      // everything that the window shows
  const Picture led_[2], button_[2];                     // for off and on
  std::map<std::pair<int, int>, std::string> contents_;  // of the places that change
  Contact* held_ = nullptr;                              // by the mouse
  std::deque<std::string> console_{1};

  bool showsRates_ = false;  // instead of totals
  Clock::time_point measured_ = Clock::now();
  uint64_t lastInstructions_ = 0;
  std::chrono::milliseconds lastSimulated_{0}, runTime_{0};
  uint64_t instructionsPerSecond_ = 0;
  double performanceIndex_ = 0;  // simulated time divided by real time
};
