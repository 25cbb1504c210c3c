// The board's window on the host's display, with SDL2.
#pragma once

#include <SDL2/SDL.h>

#include <functional>
#include <future>
#include <memory>
#include <string>

#include "host/visualisation/picture.h"

/// Only its own thread uses the display. If that is slow, silent or lost, the simulation isn't delayed.
class BoardWindow {
 public:
  using Handler = std::function<void(const SDL_Event& event)>;

  /// Whether the host seems to have a display. Only reads environment variables.
  static bool hasDisplay();

  /// Whether the user has closed the window. No other event follows this one.
  static bool isClosedBy(const SDL_Event& event) {
    return event.type == SDL_WINDOWEVENT && event.window.event == SDL_WINDOWEVENT_CLOSE;
  }

  /// The window opens when the display is ready, if ever. `handler` gets its events on the simulation thread.
  BoardWindow(std::string title, int width, int height, Handler handler);
  ~BoardWindow();

  /// Passes changes of the picture to the window. Returns false while the window is busy with earlier
  /// changes. Call it regularly, because the window only checks for events then.
  bool update(Picture& picture);

 private:
  struct Thread;

  const std::shared_ptr<Thread> thread_;  // shared with the thread, which may have to live longer
  std::future<void> end_;
};
