// The core's own memories. Each has two addresses, a non-secure and a secure one, and the host has it in the
// same places behind base() as the target has it behind 0: host code reaches both without a table.
#pragma once

#include <cstddef>
#include <cstdint>

namespace pexim {

class OwnMemory {
 public:
  static constexpr uint32_t kSize = 4 << 20;           // of one
  static constexpr uint32_t kRegionSize = 0x10000000;  // which starts with one of them
  static constexpr uint32_t kData = 2 * kRegionSize;   // the one for data; that for code starts at 0
  static constexpr uint32_t kEnd = 4 * kRegionSize;    // from here on everything is on the bus
  /// The bits that are set in no address of theirs.
  static constexpr uint32_t kOutside = ~(kEnd - 1) | (kRegionSize - kSize);

  OwnMemory();
  ~OwnMemory();
  OwnMemory(const OwnMemory&) = delete;

  std::byte* base() const { return base_; }

  /// Behind them stands a mark for each word of the whole address space: whether code was decoded from it.
  static constexpr uint32_t kMarks = kEnd, kMarksSize = 1 << 30;
  uint8_t* codeMark(uint32_t address) const {
    return reinterpret_cast<uint8_t*>(base_) + kMarks + address / 4;
  }

 private:
  std::byte* base_;
};

}  // namespace pexim
