// What the attribution unit says about a range of addresses. The same 32 bytes read from it describe the
// region of an address, and written to it define one.
#pragma once

#include <cstdint>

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
  bool contains(uint64_t address) const { return first <= address && address <= last; }
};
