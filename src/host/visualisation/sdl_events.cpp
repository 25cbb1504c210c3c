// What the user does in the window.
#include <algorithm>

#include "host/visualisation/sdl_visualisation.h"

namespace {

// clang-format off
/// SDL's scan codes in the order of our key codes, which begin with 1.
constexpr uint8_t kScanCodes[] = {
    41, 58, 59, 60, 61, 62, 63, 64, 65, 66, 67, 68, 69,       // Escape, F1 to F12
    154, 71, 72, 104, 105, 106,                               // SysReq, Scroll Lock, Pause, F13 to F15
    53, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39, 45, 46, 42,   // grave accent, 1 to 0, - = Backspace
    43, 20, 26, 8, 21, 23, 28, 24, 12, 18, 19, 47, 48, 49,    // Tab, Q to P, brackets, backslash
    224, 4, 22, 7, 9, 10, 11, 13, 14, 15, 51, 52, 40,         // left Ctrl, A to L, ; ' Return
    225, 29, 27, 6, 25, 5, 17, 16, 54, 55, 56, 229,           // left Shift, Z to M, , . / right Shift
    57, 226, 44, 230, 228,                                    // Caps Lock, left Alt, Space, right Alt, right Ctrl
    73, 74, 75, 76, 77, 78,                                   // Insert, Home, Page Up, Delete, End, Page Down
    82, 80, 81, 79,                                           // up, left, down, right
    83, 84, 85, 50,                                           // Num Lock, keypad / and *, non-US hash
    95, 96, 97, 86, 92, 93, 94, 87,                           // keypad 7 8 9 - 4 5 6 +
    89, 90, 91, 88, 98, 99, 118,                              // keypad 1 2 3 Enter 0 full stop, Menu
};
// clang-format on
static_assert(std::size(kScanCodes) == 106);

uint32_t keyCodeOf(SDL_Scancode scanCode) {
  const auto found = std::ranges::find(kScanCodes, scanCode);
  return found == std::end(kScanCodes) ? 0 : static_cast<uint32_t>(found - kScanCodes) + 1;
}

}  // namespace

bool SDLVisualisation::pollEvent(VisEvent& event) {
  event = {};
  SDL_Event sdl;
  bool found = false;
  withDisplay([&] {
    present();
    found = sdl_->SDL_PollEvent(&sdl);
  });
  if (!found) return false;
  switch (sdl.type) {
    case SDL_QUIT:
      event.type = VisEventType::Quit;
      quitRequested_ = true;
      break;
    case SDL_WINDOWEVENT:  // closing the only window also quits
      if (screen_ && sdl.window.event == SDL_WINDOWEVENT_EXPOSED) {
        invalidate({0, 0, screen_->surface->w, screen_->surface->h});
      }
      break;
    case SDL_KEYDOWN:
    case SDL_KEYUP:
      if (sdl.key.keysym.scancode == SDL_SCANCODE_UNKNOWN) break;
      event.type = sdl.type == SDL_KEYDOWN ? VisEventType::KeyDown : VisEventType::KeyUp;
      event.keyCode = keyCodeOf(sdl.key.keysym.scancode);
      break;
    case SDL_MOUSEMOTION:
      event.type = VisEventType::MouseMove;
      event.dx = sdl.motion.xrel;
      event.dy = sdl.motion.yrel;
      routeMouse(event, sdl.motion.x, sdl.motion.y);
      break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
      event.type = sdl.type == SDL_MOUSEBUTTONDOWN ? VisEventType::MouseDown : VisEventType::MouseUp;
      event.button = sdl.button.button;
      routeMouse(event, sdl.button.x, sdl.button.y);
      break;
  }
  return true;
}

/// Finds the region that an event of the mouse belongs to. From a press to the release that is where the
/// press was.
void SDLVisualisation::routeMouse(VisEvent& event, int x, int y) {
  VisRegion* target = pressed_;
  if (!target || event.type == VisEventType::MouseDown) target = findMouseTarget(x, y);
  if (event.type == VisEventType::MouseDown) pressed_ = target;
  if (event.type == VisEventType::MouseUp) pressed_ = nullptr;

  auto* button = dynamic_cast<SDLPushButtonRegion*>(target);
  if (highlighted_ && highlighted_ != button) highlighted_->setState(SDLPushButtonRegion::Normal);
  if (button) {
    pushButton(*button, event);
  } else if (target) {
    const VisRect& rect = target->rect();
    event.region = target;
    event.x = std::max(0, std::min(x - rect.x, rect.width - 1));
    event.y = std::max(0, std::min(y - rect.y, rect.height - 1));
  } else {
    event = {};
  }
  highlighted_ = button;
}

VisRegion* SDLVisualisation::findMouseTarget(int x, int y) const {
  if (dynamic_cast<SDLPushButtonRegion*>(grabbing_)) return grabbing_;
  const auto isThere = [=](VisRegion* region) { return region->rect().contains(x, y); };
  if (const auto button = std::ranges::find_if(pushButtons_, isThere); button != pushButtons_.end()) {
    return *button;
  }
  if (grabbing_) return grabbing_;
  const auto region = std::ranges::find_if(renderRegions_, isThere);
  return region == renderRegions_.end() ? nullptr : *region;
}

/// Turns what the mouse does to a push button into the strokes of its key.
void SDLVisualisation::pushButton(SDLPushButtonRegion& button, VisEvent& event) {
  const VisEventType mouse = event.type;
  event = {};
  if (mouse == VisEventType::MouseMove) {
    if (highlighted_ != &button) button.setState(SDLPushButtonRegion::Highlighted);
    return;
  }
  const bool down = mouse == VisEventType::MouseDown;
  event.type = down ? VisEventType::KeyDown : VisEventType::KeyUp;
  event.keyCode = button.keyCode();
  button.setState(down ? SDLPushButtonRegion::Pressed : SDLPushButtonRegion::Highlighted);
}

bool SDLVisualisation::grabMouse(VisRegion& region) {
  if (!available_) return false;
  sdl_->SDL_ShowCursor(SDL_DISABLE);
  sdl_->SDL_SetRelativeMouseMode(SDL_TRUE);
  grabbing_ = &region;
  return dynamic_cast<SDLPushButtonRegion*>(&region) != nullptr;
}

void SDLVisualisation::releaseMouse() {
  if (!available_) return;
  sdl_->SDL_SetRelativeMouseMode(SDL_FALSE);
  sdl_->SDL_ShowCursor(SDL_ENABLE);
  grabbing_ = nullptr;
}
