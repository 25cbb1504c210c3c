// What the attribution unit says about a range of addresses. The same 32 bytes read from it describe the
// region of an address, and written to it define one.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "bus/range.h"

struct AttributedRegion {
  static constexpr uint64_t kValid = 1u << 8;
  static constexpr uint64_t kNonSecure = 1u << 9;
  static constexpr uint64_t kNonSecureCallable = 1u << 10;
  static constexpr uint64_t kExempt = 1u << 11;

  uint64_t first = 0;       // a multiple of 32
  uint64_t last = 0;        // its lowest five bits are set
  uint64_t attributes = 0;  // the bits above, and the region's number in the lowest eight
  uint64_t reserved = 0;

  bool isSecure() const { return (attributes & (kValid | kNonSecure)) == kValid; }
  /// What a processor's accesses to the region are; exempt ones keep the processor's own state.
  bool isAccessedNonSecure() const { return (attributes & (kNonSecure | kExempt)) == kNonSecure; }
  bool contains(uint64_t address) const { return first <= address && address <= last; }
};

/// For whoever needs the attribution of many addresses: asks the unit once for each region.
class KnownRegions {
 public:
  /// Reads the 32 bytes at the address from the unit, and is false when it doesn't answer.
  using Ask = std::function<bool(uint64_t address, AttributedRegion& region)>;

  explicit KnownRegions(Ask ask) : ask_(std::move(ask)) {}

  /// The region of the address, until the next call; null when the unit doesn't answer.
  const AttributedRegion* find(uint64_t address) {
    for (AttributedRegion& region : regions_) {
      if (!region.contains(address)) continue;
      std::swap(region, regions_.front());
      return &regions_.front();
    }
    AttributedRegion region;
    if (!ask_(address & ~uint64_t{31}, region) || !region.contains(address)) return nullptr;
    return &regions_.emplace_back(region);
  }
  void forget(tq::Range addresses) {
    std::erase_if(regions_, [&](const AttributedRegion& region) {
      return addresses.overlaps({region.first, region.last});
    });
  }

 private:
  const Ask ask_;
  std::vector<AttributedRegion> regions_;  // the last one used is the first
};
