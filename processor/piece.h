// What is translated together: blocks that often jump to each other. They are cut so that none holds
// instructions of another one.
#pragma once

#include <array>
#include <vector>

#include "decoded_code.h"

namespace pexim {

constexpr bool writesResult(Operation o) { return !isStore(o) && !isBranch(o); }
/// True for jumps without a condition.
constexpr bool leads(Operation o) { return o == Operation::jal || o == Operation::jalr; }
/// Goes on where a call went on, most likely.
inline bool isReturn(const Core::Op& op) {
  return op.operation == Operation::jalr && op.rs1 == 1 && op.rd == 32;
}

class Piece {
 public:
  using Op = Core::Op;

  /// The piece around a block that runs often.
  Piece(const Op* hot, Core::Context& context);

  struct Block {
    const Op *first, *end;  // the first operation that isn't translated, or the one after a jump
  };
  const std::vector<Block>& blocks() const { return blocks_; }
  /// The block that starts at an address; null if the piece has none.
  const Block* find(uint32_t pc) const;

  /// The blocks of the piece to which its calls return, by address.
  const std::vector<const Op*>& returns() const { return returns_; }

  /// False for code that takes less time than its entry and its exit.
  bool isWorthIt() const;

  /// How much it would bring to have each of the target's registers at hand; 0 for those that aren't used.
  std::array<int, 33> registerWeights() const;

 private:
  void add(const Op* first);

  std::vector<Block> blocks_;
  std::vector<const Op*> returns_;
  int operations_ = 0;
  bool loops_ = false;
};

}  // namespace pexim
