// The security of a range of addresses, according to the attribution unit. To look up an address, read 32
// bytes there from the unit; to define a region, write them.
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
  /// Whether the region makes a processor's accesses non-secure. Exempt ones don't change their security.
  bool isAccessedNonSecure() const { return (attributes & (kNonSecure | kExempt)) == kNonSecure; }
  bool contains(uint64_t address) const { return first <= address && address <= last; }
};

/// For components that look up many addresses: asks the unit only once for each region.
class KnownRegions {
 public:
  /// Reads the 32 bytes at the address from the unit. Returns false if it doesn't answer.
  using Ask = std::function<bool(uint64_t address, AttributedRegion& region)>;

  explicit KnownRegions(Ask ask) : ask_(std::move(ask)) {}

  /// The region that contains the address, valid until the next call; null if the unit doesn't answer.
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
  std::vector<AttributedRegion> regions_;  // one that is used again moves to the front
};
