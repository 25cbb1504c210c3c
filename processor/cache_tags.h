// Tracks which lines of memory a cache would hold: 16 KiB in 4 ways, without the data.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace pexim {

class CacheTags {
 public:
  static constexpr uint32_t kLineSize = 64, kWays = 4, kSets = 16384 / kLineSize / kWays;

  bool holds(uint32_t address) const {
    const Set& set = sets_[indexOf(address)];
    return std::ranges::find(set, address / kLineSize) != set.end();
  }

  /// Marks the line of an address as used. Returns true if the cache didn't have it: it then replaces the
  /// line of its set that was unused for longest.
  bool use(uint32_t address) {
    Set& set = sets_[indexOf(address)];
    const auto found = std::ranges::find(set, address / kLineSize);
    const bool isMissing = found == set.end();
    const auto freed = isMissing ? found - 1 : found;
    std::move_backward(set.begin(), freed, freed + 1);
    set.front() = address / kLineSize;
    return isMissing;
  }

 private:
  using Set = std::array<uint32_t, kWays>;  // line numbers, the most recently used first
  static constexpr uint32_t kNone = ~0u;

  static uint32_t indexOf(uint32_t address) { return address / kLineSize % kSets; }

  std::array<Set, kSets> sets_ = [] {
    std::array<Set, kSets> sets;
    for (Set& set : sets) set.fill(kNone);
    return sets;
  }();
};

}  // namespace pexim
