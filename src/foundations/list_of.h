// Groups values of different types, to pass them on together.
#pragma once

namespace kt {

/// `listOf(a, b)(use)` calls `use(a, b)`. A std::tuple would take compilers several times as long.
constexpr auto listOf(auto... values) {
  return [=](auto&& use) { return use(values...); };
}

}  // namespace kt
