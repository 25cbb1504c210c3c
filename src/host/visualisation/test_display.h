// For tests: a display in memory, and the events of somebody who uses the window.
#pragma once

#include <SDL2/SDL.h>

#include <cstdlib>
#include <stdexcept>
#include <string>

#include "foundations/dynamic_library.h"

inline SDL_Event keyEvent(uint32_t type, SDL_Scancode scanCode) {
  SDL_Event event{.type = type};
  event.key.keysym.scancode = scanCode;
  return event;
}

inline SDL_Event mouseEvent(uint32_t type, int x, int y) {
  SDL_Event event{.type = type};
  (type == SDL_MOUSEMOTION ? event.motion.x : event.button.x) = x;
  (type == SDL_MOUSEMOTION ? event.motion.y : event.button.y) = y;
  return event;
}

inline SDL_Event closeEvent() {
  return {.window = {.type = SDL_WINDOWEVENT, .event = SDL_WINDOWEVENT_CLOSE}};
}

class TestDisplay {
 public:
  TestDisplay() { setenv("SDL_VIDEODRIVER", "dummy", 1); }
  ~TestDisplay() { unsetenv("SDL_VIDEODRIVER"); }

  // These need an open window that isn't busy.
  void push(SDL_Event event) { call<decltype(SDL_PushEvent)>("SDL_PushEvent")(&event); }
  /// The colour that the window shows there, as 0xRRGGBB.
  uint32_t pixel(int x, int y) {
    SDL_Window* window = nullptr;  // on SDL 3, other objects have ids, too
    for (uint32_t id = 1; !window; ++id) {
      window = call<decltype(SDL_GetWindowFromID)>("SDL_GetWindowFromID")(id);
    }
    const SDL_Surface& surface = *call<decltype(SDL_GetWindowSurface)>("SDL_GetWindowSurface")(window);
    return static_cast<const uint32_t*>(surface.pixels)[y * surface.pitch / 4 + x] & 0xFFFFFF;
  }
  /// Whether the desktop may still turn the screen off and lock it.
  bool canSleep() { return call<decltype(SDL_IsScreenSaverEnabled)>("SDL_IsScreenSaverEnabled")(); }

 private:
  template <class Signature>
  Signature* call(const char* name) {
    if (!library_) library_ = kt::DynamicLibrary::load("libSDL2-2.0.so.0", error_);
    auto* function = library_.getSymbol<Signature>(name);
    if (!function) throw std::runtime_error(std::string("no ") + name + error_);
    return function;
  }

  kt::DynamicLibrary library_;
  std::string error_;
};
