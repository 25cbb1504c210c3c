// Values of different types, to be handed on together.
#pragma once

namespace kt {

/// `listOf(a, b)(use)` calls `use(a, b)`. Compilers take several times as long for a std::tuple.
constexpr auto listOf(auto... values) {
  return [=](auto&& use) { return use(values...); };
}

}  // namespace kt
