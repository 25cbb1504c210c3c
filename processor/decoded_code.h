// Decoded code as the core runs it. Only the core's own sources include this.
#pragma once

#include "core.h"
#include "instruction.h"

namespace pexim {

/// Memory as code sees it in one combination of modes: the mode in which it runs, and the one in which it
/// accesses data.
struct Core::Context {
  struct Page {
    uintptr_t read, write;  // host address minus target address; 0 without direct access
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
  Page pages[1 << (32 - kPageBits)];  // the host provides only those that are used
};

/// One decoded instruction, ready to run. Its handler runs it, perhaps together with the next one, and then
/// calls the handler of the one after. What changes while code runs is mutable.
struct Core::Op {
  using Handler = void (*)(Core&, const Op*, int64_t remaining, Context&);

  mutable Handler handler;
  union {
    mutable const Op* target;  // of a jump: where it last went
    int64_t cost;              // of others: the cycles beyond the first one, with 32 fractional bits
  };
  int32_t immediate;  // of a jump: the address of its target
  uint32_t pc;
  uint8_t position;  // in the block, from 1
  uint8_t rd, rs1, rs2;  // instead of x0, `rd` is Core::kNoResult
  uint8_t length;
  Operation operation;
  mutable uint8_t runs;         // of the block that starts here, until it is translated
  mutable bool accessesDevice;  // its last access went to a device
};

/// Gives each operation of a block a handler, unless it has one.
void chooseHandlers(Core::Op* first, Core::Op* end);
/// The handler for an operation, or for it and the next one if there is a handler for both.
Core::Op::Handler plainHandler(const Core::Op& op);
/// Starts to count the runs of a block, so that it is translated when it is hot.
void countRuns(const Core::Op& first);
/// Replaces a block whose memory has changed, until it is decoded again.
Core::Op outdatedOperation(uint32_t pc);
/// Ends a block before an instruction with a breakpoint.
Core::Op breakpointOperation(uint32_t pc, int position);
/// Adds the time that the instructions before it have taken beyond one cycle each.
Core::Op costOperation(int64_t cost);
/// Report an instruction from another cache line than the one before it, and an instruction that accesses
/// memory.
Core::Op fetchOperation(const Core::Op& next, uint8_t lengthBefore);
Core::Op accessOperation(const Core::Op& next);
/// Comes before a block that is a copy loop.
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
