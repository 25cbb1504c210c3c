// Blocks that often jump to each other, and are therefore translated together. They are cut so that no
// instruction is in two of them.
#pragma once

#include <array>
#include <vector>

#include "decoded_code.h"

namespace pexim {

constexpr bool writesResult(Operation o) { return !isStore(o) && !isBranch(o); }
/// True for jumps without a condition.
constexpr bool alwaysJumps(Operation o) { return o == Operation::jal || o == Operation::jalr; }
/// True for a jump that is most likely the return from a function.
inline bool isReturn(const Core::Op& op) {
  return op.operation == Operation::jalr && op.rs1 == 1 && op.rd == Core::kNoResult;
}

class BlockGroup {
 public:
  using Op = Core::Op;

  /// The group around a block that runs often.
  BlockGroup(const Op* hot, Core::Context& context);

  struct Block {
    const Op *first, *end;
  };
  const std::vector<Block>& blocks() const { return blocks_; }
  /// The block that starts at an address; null if the group has none.
  const Block* find(uint32_t pc) const;

  /// The blocks of the group to which its calls return, in the order of their addresses.
  const std::vector<const Op*>& returns() const { return returns_; }

  /// False if the code takes less time than entering and leaving it.
  bool isWorthIt() const;

  /// How much it helps to keep each of the target's registers in a host register; 0 for those that aren't
  /// used.
  std::array<int, Core::kRegisters> registerWeights() const;

 private:
  void add(const Op* first);

  std::vector<Block> blocks_;
  std::vector<const Op*> returns_;
  int operations_ = 0;
  bool loops_ = false;
};

}  // namespace pexim
