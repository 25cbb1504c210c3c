// Decoded code as the core runs it. Only the core's own sources need it.
#pragma once

#include "core.h"
#include "instruction.h"

namespace pexim {

/// What a part of the target sees of its memory: the modes in which code runs and data is accessed.
struct Core::Context {
  struct Page {
    uintptr_t read, write;  // the page's host address less its target address, or 0
  };
  struct JumpTarget {
    uint32_t pc;  // or kNoAddress
    const Op* op;
  };
  static constexpr uint32_t kPageBits = 12, kPageSize = 1 << kPageBits;
  static constexpr size_t kRememberedJumps = 1 << 16;

  JumpTarget& jump(uint32_t pc) { return jumps[(pc >> 1) % kRememberedJumps]; }

  bool codePrivileged, dataPrivileged;
  JumpTarget jumps[kRememberedJumps];
  Page pages[1 << (32 - kPageBits)];  // touched only where the target goes
};

/// One decoded instruction, ready to run. Its handler runs it, perhaps together with the next one, and goes
/// on to the handler of the one after. What changes while it runs is mutable.
struct Core::Op {
  using Handler = void (*)(Core&, const Op*, int64_t remaining, Context&);

  mutable Handler handler;
  union {
    mutable const Op* target;  // of a jump: where it last went
    int64_t cost;              // of others: the cycles beyond the first one, with 32 bits behind the point
  };
  int32_t immediate;  // of a jump: the address of its target
  uint32_t pc;
  uint8_t position;  // counted from the start of the block, which is 1
  uint8_t rd, rs1, rs2;
  uint8_t length;
  Operation operation;
  mutable uint8_t runs;    // of a block that starts here, until it has got code of its own
  mutable bool isOutside;  // its last access went to a device
};

/// Gives the operations of a block their handlers, but for those that have one.
void chooseHandlers(Core::Op* first, Core::Op* end);
/// The handler that runs an operation, and the next one if the two have one together.
Core::Op::Handler plainHandler(const Core::Op& op);
/// Lets the core translate a block when it is hot.
void countRuns(const Core::Op& first);
/// Stands in the place of a block whose memory has changed, until it is decoded anew.
Core::Op outdatedOperation(uint32_t pc);
/// Stands in the place of an instruction with a breakpoint.
Core::Op breakpointOperation(uint32_t pc, int position);
/// Lets the time pass that the instructions before it have taken beyond one cycle each.
Core::Op costOperation(int64_t cost);
/// Tell of an instruction that comes from another line of memory than the one before it, and of one that
/// accesses memory.
Core::Op fetchOperation(const Core::Op& next, uint8_t lengthBefore);
Core::Op accessOperation(const Core::Op& next);
/// The operation in front of a block that is a copy loop.
Core::Op copyOperation(int index, uint32_t pc);

constexpr bool isImmediate(Operation o) { return o <= Operation::srai; }
constexpr bool isComputation(Operation o) { return o <= Operation::remu; }
constexpr bool isLoad(Operation o) { return o >= Operation::lb && o <= Operation::lhu; }
constexpr bool isStore(Operation o) { return o >= Operation::sb && o <= Operation::sw; }
constexpr uint32_t sizeOf(Operation o) {  // of a load or store
  using enum Operation;
  return o == lb || o == lbu || o == sb ? 1 : o == lh || o == lhu || o == sh ? 2 : 4;
}
constexpr bool isBranch(Operation o) { return o >= Operation::beq && o <= Operation::bgeu; }
constexpr bool isJump(Operation o) { return o >= Operation::beq && o <= Operation::jalr; }
constexpr bool isAtomic(Operation o) { return o >= Operation::lr_w && o <= Operation::amomaxu_w; }

}  // namespace pexim
