// The core's own memories. Each has two addresses, a non-secure and a secure one. In the host, they have the
// same distance from base() as they have from 0 in the target, so host code reaches both without a table.
#pragma once

#include <cstddef>
#include <cstdint>

namespace pexim {

class OwnMemory {
 public:
  static constexpr uint32_t kSize = 4 << 20;           // of each memory
  static constexpr uint32_t kRegionSize = 0x10000000;  // each region starts with a memory
  static constexpr uint32_t kData = 2 * kRegionSize;   // where data memory starts; code memory starts at 0
  static constexpr uint32_t kEnd = 4 * kRegionSize;    // from here on everything is on the bus
  /// The bits that are 0 in all their addresses.
  static constexpr uint32_t kUnusedAddressBits = ~(kEnd - 1) | (kRegionSize - kSize);

  OwnMemory();
  ~OwnMemory();
  OwnMemory(const OwnMemory&) = delete;

  std::byte* base() const { return base_; }

  /// After them, there is a mark for each word of the whole address space: whether code was decoded from it.
  static constexpr uint32_t kMarks = kEnd, kMarksSize = 1 << 30;
  uint8_t* codeMark(uint32_t address) const {
    return reinterpret_cast<uint8_t*>(base_) + kMarks + address / 4;
  }

 private:
  std::byte* base_;
};

}  // namespace pexim
