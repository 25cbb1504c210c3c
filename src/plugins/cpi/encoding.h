// Which opcodes belong to a class of instructions.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <vector>

namespace CPIPerClass {

/// The opcodes that have this value in the bits of the mask.
struct Pattern {
  uint32_t mask = 0;
  uint32_t value = 0;

  /// False if the value has bits outside of the mask.
  bool isValid() const { return (value & mask) == value; }
  bool matches(uint32_t opcode) const { return (opcode & mask) == value; }
  /// Whether it matches everything that the other one matches.
  bool contains(const Pattern& other) const { return (mask & other.mask) == mask && matches(other.value); }
  /// Whether some opcode matches both.
  bool meets(const Pattern& other) const { return ((value ^ other.value) & mask & other.mask) == 0; }

  auto operator<=>(const Pattern&) const = default;
};

using ProhibitedPair = Pattern;

/// The opcodes of a pattern, except those of its prohibited pairs. Comparisons define the order in listings.
struct Encoding {
  Pattern pattern;
  std::vector<ProhibitedPair> prohibited = {};

  bool matches(uint32_t opcode) const {
    return pattern.matches(opcode) &&
           std::ranges::none_of(prohibited, [&](const auto& pair) { return pair.matches(opcode); });
  }

  /// Whether both are equal, with their prohibited pairs in any order.
  bool isSame(const Encoding& other) const {
    return pattern == other.pattern && prohibited.size() == other.prohibited.size() &&
           std::ranges::all_of(prohibited, [&](const auto& pair) {
             return std::ranges::find(other.prohibited, pair) != other.prohibited.end();
           });
  }

  /// Whether it contains the other one, as far as their patterns and prohibited pairs show.
  bool contains(const Encoding& other) const {
    const auto staysClear = [&](const ProhibitedPair& pair) {
      return !pair.meets(other.pattern) || std::ranges::any_of(other.prohibited, [&](const auto& own) {
        return pair.contains(own) || own.contains(pair);
      });
    };
    return pattern.contains(other.pattern) && std::ranges::all_of(prohibited, staysClear) && !isSame(other);
  }

  auto operator<=>(const Encoding&) const = default;
};

}  // namespace CPIPerClass
