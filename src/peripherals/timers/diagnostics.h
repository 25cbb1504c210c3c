// Diagnostic messages of the timers and their counter.
#pragma once

#include <cstdint>

#include "framework/component.h"

/// Prints messages up to the level that the component's parameter "diagnostics" sets. `from` is the lowest
/// level at which a message appears.
class Diagnostics {
 public:
  explicit Diagnostics(const kt::Component& component) : component_(component) {}

  /// Prints the component's path and the text.
  [[gnu::format(printf, 3, 4)]] void say(uint32_t from, const char* format, ...) const;
  /// Prints only the text, for example to continue a line.
  [[gnu::format(printf, 3, 4)]] void add(uint32_t from, const char* format, ...) const;

  uint32_t level = 0;

 private:
  const kt::Component& component_;
};
