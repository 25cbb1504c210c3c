#include "host/visualisation/gui_poll.h"

#include <algorithm>
#include <chrono>

#include "foundations/stoppable_sleep.h"

const kt::ComponentType& GUIPoll::type() {
  using T = GUIPoll;
  static const kt::ComponentType type{
      .name = "GUIPoll",
      .description = "Wrought Tool component that encapsulates GUI polling support.",
      .kind = "Target",
      .firstParameterId = 0,
      .parameters = {{"delay_ms", &T::delay_ms, 50, {0, 0xFFFFFFFF}, "GUI update period in ms"},
                     {"has_gui", &T::has_gui, true, "GUI is enabled"}},
      .ports = {{"gui_callback", &T::gui_callback}},
      .make = kt::make<T>};
  return type;
}

void GUIPoll::onInit() {
  if (has_gui) thread_ = std::jthread([this](std::stop_token stop) { pollLoop(stop); });
}

void GUIPoll::pollLoop(std::stop_token stop) {
  const std::chrono::milliseconds delay(std::max(delay_ms, 1u));
  do {
    if (!pending_.exchange(true)) updateCallback_.raise();
  } while (kt::sleepUnlessStopped(delay, stop));
}

void GUIPoll::onUpdate() {
  pending_ = false;
  gui_callback.gui_callback();
}
