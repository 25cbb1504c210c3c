// The decoded blocks, and the memory that they come from. A program may change code at any time, so every
// word of code has a mark, and the program's stores check these marks. Other bus masters don't, so code on
// the bus is also copied: later, the copy shows which words have changed.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

#include "decoded_code.h"

namespace pexim {

class KnownCode {
 public:
  explicit KnownCode(const OwnMemory& memory) : memory_(memory) {}

  struct Block {
    Core::Op* first = nullptr;  // jumps lead here, so a block that is decoded again stays here if it fits
    int room = 0;               // in operations
    uint32_t address = 0, size = 0;
    bool isCurrent = false;  // false once its memory has changed
  };

  /// Returns the block with a key, which is any number that identifies it; null if it has to be decoded.
  const Core::Op* find(uint64_t key) const;
  /// Where to decode the next block; null if there is no room for so many operations.
  Core::Op* room(int operations);
  /// Keeps the operations that have been decoded there.
  const Core::Op* keep(uint64_t key, uint32_t address, int operations);
  /// Sets the host address of a page on the bus that code comes from.
  void setBusPage(uint32_t address, const std::byte* host);

  /// Whether any code comes from the pages of a range.
  bool hasCodeIn(uint32_t first, uint32_t last) const;
  /// Marks the blocks with a word in the range as changed, and reports them.
  void outdate(uint32_t first, uint32_t last, const std::function<void(const Block&)>& report);
  /// Reports the words of code on the bus that have changed.
  void compareBus(const std::function<void(uint32_t address)>& report);
  /// Frees the room. No block may be current.
  void clear();

 private:
  struct Page {
    std::vector<Block*> blocks;  // that start in it
    const std::byte* host = nullptr;
    std::unique_ptr<std::byte[]> copy;  // of its words with marks, if it is on the bus
  };

  void mark(uint32_t first, uint32_t last, bool hasCode);
  void copyWords(uint32_t first, uint32_t last);

  static constexpr size_t kCapacity = 1 << 23;  // for a full code memory; the host provides only what is used

  const OwnMemory& memory_;
  const std::unique_ptr<Core::Op[]> operations_{new Core::Op[kCapacity]};
  size_t used_ = 0;
  std::unordered_map<uint64_t, Block> blocks_;
  std::map<uint32_t, Page> pages_;  // by number, at the lower of their addresses
  bool isOnBus_ = false;
};

}  // namespace pexim
