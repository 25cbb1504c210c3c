// Address ranges. They include both ends, so that a range can contain the last byte of the address space.
#pragma once

#include <algorithm>
#include <cstdint>

namespace tq {

constexpr uint64_t kPageSize = 4096;

struct Range {
  uint64_t first = 1;  // the empty range is {1, 0}
  uint64_t last = 0;

  /// Empty if the size is 0 or the range would go beyond the end of the address space. All ones stands for
  /// the size of the whole address space.
  static constexpr Range ofSize(uint64_t base, uint64_t size) {
    if (base == 0 && size == ~uint64_t{0}) return all();
    return size == 0 || base + (size - 1) < base ? Range{} : Range{base, base + (size - 1)};
  }
  static constexpr Range all() { return {0, ~uint64_t{0}}; }
  /// The 4 KiB page that contains the address.
  static constexpr Range page(uint64_t address) {
    return {address & ~(kPageSize - 1), address | (kPageSize - 1)};
  }

  constexpr bool empty() const { return last < first; }
  constexpr uint64_t size() const {
    if (empty()) return 0;
    return *this == all() ? ~uint64_t{0} : last - first + 1;
  }
  constexpr bool contains(uint64_t address) const { return first <= address && address <= last; }
  constexpr bool contains(const Range& other) const { return first <= other.first && other.last <= last; }
  constexpr bool overlaps(const Range& other) const {
    return !empty() && !other.empty() && first <= other.last && other.first <= last;
  }
  /// The part that is in both ranges.
  constexpr Range operator&(const Range& other) const {
    return overlaps(other) ? Range{std::max(first, other.first), std::min(last, other.last)} : Range{};
  }
  /// This range moved by a distance, which may be negative.
  constexpr Range movedBy(uint64_t distance) const {
    return empty() ? Range{} : Range{first + distance, last + distance};
  }
  constexpr bool operator==(const Range&) const = default;
};

}  // namespace tq
