// What timers and their counter tell of their doings, as far as the user asks for it.
#pragma once

#include <cstdint>

#include "framework/component.h"

/// Writes to standard output what a component's parameter "diagnostics" lets through: each text comes with
/// the lowest level at which it shows.
class Diagnostics {
 public:
  explicit Diagnostics(const kt::Component& component) : component_(component) {}

  /// Starts with the component's path.
  [[gnu::format(printf, 3, 4)]] void say(uint32_t from, const char* format, ...) const;
  /// Goes on in the same line, or stands alone.
  [[gnu::format(printf, 3, 4)]] void add(uint32_t from, const char* format, ...) const;

  uint32_t level = 0;

 private:
  const kt::Component& component_;
};
