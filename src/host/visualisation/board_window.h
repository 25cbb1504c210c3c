// The board's window on the host's display, with SDL2.
#pragma once

#include <SDL2/SDL.h>

#include <functional>
#include <future>
#include <memory>
#include <string>

#include "host/visualisation/picture.h"

/// It lives on a thread of its own, and nobody else talks to the display: one that is slow, silent or gone
/// holds up neither the simulation nor its end.
class BoardWindow {
 public:
  using Handler = std::function<void(const SDL_Event& event)>;

  /// Whether the host seems to have a display. Asking costs nothing.
  static bool hasDisplay();

  /// Whether the user closes the window. Nothing comes after this event.
  static bool isClosedBy(const SDL_Event& event) {
    return event.type == SDL_WINDOWEVENT && event.window.event == SDL_WINDOWEVENT_CLOSE;
  }

  /// Opens when the display is ready, or never. What happens in the window comes to the simulation thread.
  BoardWindow(std::string title, int width, int height, Handler handler);
  ~BoardWindow();

  /// Hands over what has changed of the picture; false while the window is busy with what it got before. To
  /// be called regularly: the window then also looks for what the user did.
  bool update(Picture& picture);

 private:
  struct Thread;

  const std::shared_ptr<Thread> thread_;  // its own, too: it may have to stay behind
  std::future<void> end_;
};
