// For tests: a display in memory, and somebody who looks at the window and uses it.
#pragma once

#include <SDL2/SDL.h>

#include <cstdlib>
#include <stdexcept>
#include <string>

#include "framework/dynamic_library.h"

class TestDisplay {
 public:
  TestDisplay() { setenv("SDL_VIDEODRIVER", "dummy", 1); }
  ~TestDisplay() { unsetenv("SDL_VIDEODRIVER"); }

  void key(SDL_Scancode scanCode, bool down) {
    SDL_Event event{.type = down ? SDL_KEYDOWN : SDL_KEYUP};
    event.key.keysym.scancode = scanCode;
    push(event);
  }
  void moveMouse(int x, int y) {
    SDL_Event event{.type = SDL_MOUSEMOTION};
    event.motion.x = x;
    event.motion.y = y;
    push(event);
  }
  void mouseButton(bool down, int x, int y) {
    SDL_Event event{.type = down ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP};
    event.button.button = SDL_BUTTON_LEFT;
    event.button.x = x;
    event.button.y = y;
    push(event);
  }
  void closeWindow() {
    SDL_Event event{.type = SDL_QUIT};
    push(event);
  }

  /// What the newest window shows there, as 0xRRGGBB.
  uint32_t pixel(int x, int y) {
    SDL_Window* window = nullptr;
    for (uint32_t id = 100; id > 0 && !window; --id)
      window = call<decltype(SDL_GetWindowFromID)>("SDL_GetWindowFromID")(id);
    uint32_t colour = 0;
    const SDL_Rect place{x, y, 1, 1};
    call<decltype(SDL_RenderReadPixels)>("SDL_RenderReadPixels")(
        call<decltype(SDL_GetRenderer)>("SDL_GetRenderer")(window), &place, SDL_PIXELFORMAT_RGB888, &colour,
        4);
    return colour & 0xFFFFFF;
  }

 private:
  template <class Signature>
  Signature* call(const char* name) {
    if (!library_) library_ = kt::DynamicLibrary::load("libSDL2-2.0.so.0", error_);
    auto* function = library_.getSymbol<Signature>(name);
    if (!function) throw std::runtime_error(std::string("no ") + name + error_);
    return function;
  }
  void push(SDL_Event& event) { call<decltype(SDL_PushEvent)>("SDL_PushEvent")(&event); }

  kt::DynamicLibrary library_;
  std::string error_;
};
