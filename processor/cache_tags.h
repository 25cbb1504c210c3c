// Which lines of memory a cache would hold: 16 KiB in 4 ways, without their data.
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

  /// Uses the line of an address. If it has to come first, in place of the one that has been unused for
  /// longest in its set, the answer is true.
  bool use(uint32_t address) {
    Set& set = sets_[indexOf(address)];
    const auto found = std::ranges::find(set, address / kLineSize);
    const bool comes = found == set.end();
    const auto freed = comes ? found - 1 : found;
    std::move_backward(set.begin(), freed, freed + 1);
    set.front() = address / kLineSize;
    return comes;
  }

 private:
  using Set = std::array<uint32_t, kWays>;  // numbers of lines, the last one used first
  static constexpr uint32_t kNone = ~0u;

  static uint32_t indexOf(uint32_t address) { return address / kLineSize % kSets; }

  std::array<Set, kSets> sets_ = [] {
    std::array<Set, kSets> sets;
    for (Set& set : sets) set.fill(kNone);
    return sets;
  }();
};

}  // namespace pexim
