// The decoded blocks, and which memory they came from. A program may write code at any time, so its stores
// ask whether there is some: the words that blocks were decoded from have marks. Others who write to memory
// on the bus ask nothing; a copy of the words shows later what they have changed.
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
    Core::Op* first = nullptr;  // its place, which it keeps when it is decoded anew: jumps lead there
    int room = 0;               // in operations
    uint32_t address = 0, size = 0;
    bool isCurrent = false;  // else its memory has changed
  };

  /// The block with a key, which is any number that tells blocks apart; null if it has to be decoded.
  const Core::Op* find(uint64_t key) const;
  /// Where to decode the next one; null if there is no room for so many operations.
  Core::Op* room(int operations);
  /// Keeps the operations that stand there now.
  const Core::Op* keep(uint64_t key, uint32_t address, int operations);
  /// Tells where the host has a page on the bus that code comes from.
  void setBusPage(uint32_t address, const std::byte* host);

  /// Whether code comes from the pages of a range.
  bool isIn(uint32_t first, uint32_t last) const;
  /// Takes the blocks of which a word lies in the range for changed, and reports them.
  void outdate(uint32_t first, uint32_t last, const std::function<void(const Block&)>& report);
  /// Reports the words of code on the bus that aren't what they were.
  void compareBus(const std::function<void(uint32_t address)>& report);
  /// Gives the room back once no block is current.
  void clear();

 private:
  struct Page {
    std::vector<Block*> blocks;  // that start in it
    const std::byte* host = nullptr;
    std::unique_ptr<std::byte[]> copy;  // of its words with marks, if it lies on the bus
  };

  void mark(uint32_t first, uint32_t last, bool hasCode);
  void copyWords(uint32_t first, uint32_t last);

  static constexpr size_t kCapacity = 1 << 23;  // for a full code memory; the host gives what is used

  const OwnMemory& memory_;
  const std::unique_ptr<Core::Op[]> operations_{new Core::Op[kCapacity]};
  size_t used_ = 0;
  std::unordered_map<uint64_t, Block> blocks_;
  std::map<uint32_t, Page> pages_;  // by number, at the lower of their addresses
  bool isOnBus_ = false;
};

}  // namespace pexim
