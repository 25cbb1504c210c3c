// The fast path: a handler for each operation, and for each pair of frequent ones. A handler ends with a call
// of the next one, which the compiler turns into a jump, so the state stays in registers: the core, the
// operation, the cycles that remain (counted at taken jumps only), and the context with its table of host
// pages. Everything but plain computation, plain memory accesses and jumps goes to a function of the core.

#include <algorithm>
#include <cstring>
#include <utility>

#include "compute.h"
#include "copy_loop.h"
#include "decoded_code.h"
#include "translate.h"

namespace pexim {

using Op = Core::Op;
using Context = Core::Context;
using enum Operation;

namespace {

template <Operation o>
constexpr auto unitOf() {
  if constexpr (o == lb) return int8_t{};
  if constexpr (o == lbu || o == sb) return uint8_t{};
  if constexpr (o == lh) return int16_t{};
  if constexpr (o == lhu || o == sh) return uint16_t{};
  if constexpr (o == lw || o == sw) return uint32_t{};
}

}  // namespace

struct Execute {
  static void next(Core& core, const Op* op, int64_t remaining, Context& context) {
    return op->handler(core, op, remaining, context);
  }

  /// Ends the run of handlers.
  static void leave(Core& core, uint32_t pc, int64_t remaining) {
    core.pc = pc;
    core.remaining_ = remaining;
  }

  /// Adds the cost of an operation to what is owed, and returns the whole cycles that are now due. No
  /// instruction ends in them.
  static int64_t due(Core& core, const Op* op) {
    core.owed_ += op->cost;
    const int64_t cycles = core.owed_ >> 32;
    core.owed_ -= cycles << 32;
    core.idleCycles_ += cycles;
    return cycles;
  }

  static void addCost(Core& core, const Op* op, int64_t remaining, Context& context) {
    return next(core, op + 1, remaining - due(core, op), context);
  }

  /// Runs an operation through a function of the core, which sees the right program counter and time.
  template <bool (Core::*function)(const Op&)>
  [[gnu::noinline]] static void runInCore(Core& core, const Op* op, int64_t remaining, Context& context) {
    leave(core, op->pc, remaining - (op->position - 1));
    if (core.cycles() >= core.runEnd_) {  // the board may change before this instruction
      core.waitingAt_ = op->pc;
      return;
    }
    const auto isDiverted = core.watchForDiversion();
    const bool continues = (core.*function)(*op);
    if (isDiverted()) return;  // the time may have changed, too
    if (!continues) {
      core.remaining_ -= 1 + due(core, op);
      return;
    }
    if (core.leave_) return leave(core, op->pc + op->length, remaining - op->position - due(core, op));
    return next(core, op + 1, remaining, context);
  }

  /// Runs a load or store that needs more than a host pointer.
  template <Operation o>
  static void accessInCore(Core& core, const Op* op, int64_t remaining, Context& context) {
    if constexpr (isLoad(o) || isStore(o))
      return runInCore<&Core::loadOrStore<o>>(core, op, remaining, context);
  }

  static void jump(Core& core, const Op* op, int64_t remaining, Context& context) {
    remaining -= op->position;
    const Op* target = op->target;
    if (!target || remaining <= 0) [[unlikely]]
      return firstJump(core, op, remaining, context);
    return next(core, target, remaining, context);
  }

  [[gnu::noinline]] static void firstJump(Core& core, const Op* op, int64_t remaining, Context& context) {
    leave(core, op->immediate, remaining);
    if (remaining <= 0) return;
    const Op* target = core.findBlock(op->immediate);
    if (!target) return;
    op->target = target;
    return next(core, target, remaining, context);
  }

  /// Runs a computation or a memory access; false if the access needs more than a host pointer. With
  /// `chained`, the first operand is `result`, which the operation before has just computed.
  template <Operation o, bool chained>
  [[gnu::always_inline]] static bool runSimple(Core& core, const Op* op, Context& context, uint32_t& result) {
    const uint32_t first = chained ? result : core.x[op->rs1];
    if constexpr (o == lui) {
      core.x[op->rd] = result = op->immediate;
    } else if constexpr (isComputation(o)) {
      core.x[op->rd] = result = compute(o, first, isImmediate(o) ? op->immediate : core.x[op->rs2]);
    } else {
      using Unit = decltype(unitOf<o>());
      const uint32_t address = first + op->immediate;
      const Context::Page& page = context.pages[address >> Context::kPageBits];
      const uintptr_t host = isLoad(o) ? page.read : page.write;
      if (!host || address % sizeof(Unit) || (isStore(o) && *core.memory_.codeMark(address))) [[unlikely]]
        return false;
      Unit unit;
      if constexpr (isLoad(o)) {
        std::memcpy(&unit, reinterpret_cast<const void*>(host + address), sizeof unit);
        core.x[op->rd] = result = unit;
      } else {
        unit = core.x[op->rs2];
        std::memcpy(reinterpret_cast<void*>(host + address), &unit, sizeof unit);
      }
    }
    return true;
  }

  /// Runs an operation, and then the next one.
  template <Operation o, bool chained>
  [[gnu::always_inline]] static void runLast(Core& core, const Op* op, int64_t remaining, Context& context,
                                             uint32_t result) {
    const uint32_t first = chained ? result : core.x[op->rs1];
    if constexpr (isBranch(o)) {
      if (compare(o, first, core.x[op->rs2])) return jump(core, op, remaining, context);
    } else if constexpr (o == jal) {
      core.x[op->rd] = op->pc + op->length;
      return jump(core, op, remaining, context);
    } else if constexpr (o == jalr) {
      const uint32_t target = (first + op->immediate) & ~1u;
      core.x[op->rd] = op->pc + op->length;
      remaining -= op->position;
      const Context::JumpTarget& known = context.jump(target);
      if (known.pc != target || remaining <= 0) [[unlikely]]
        return leave(core, target, remaining);
      op->target = known.op;
      return next(core, known.op, remaining, context);
    } else {
      if (!runSimple<o, chained>(core, op, context, result)) [[unlikely]]
        return accessInCore<o>(core, op, remaining, context);
    }
    return next(core, op + 1, remaining, context);
  }

  template <Operation o>
  static void runOne(Core& core, const Op* op, int64_t remaining, Context& context) {
    if constexpr (isComputation(o) || isLoad(o) || isStore(o) || isBranch(o) || o == jal || o == jalr)
      return runLast<o, false>(core, op, remaining, context, 0);
    else if constexpr (o == fence)
      return next(core, op + 1, remaining, context);
    else if constexpr (isAtomic(o))
      return runInCore<&Core::atomic>(core, op, remaining, context);
    else
      return runInCore<&Core::system>(core, op, remaining, context);
  }

  /// Runs the first operation of a block that may become hot.
  template <Operation o>
  static void runCounted(Core& core, const Op* op, int64_t remaining, Context& context) {
    if (++op->runs == core.hotRuns_) core.translator_->translate(op, context);
    return runOne<o>(core, op, remaining, context);
  }

  /// Continues with the new code of a block whose memory has changed.
  static void outdated(Core& core, const Op* op, int64_t remaining, Context& context) {
    leave(core, op->pc, remaining);
    const Op* block = remaining > 0 ? core.findBlock(core.pc) : nullptr;
    if (block) return next(core, block, remaining, context);
  }

  static void breakpoint(Core& core, const Op* op, int64_t remaining, Context& context) {
    return runInCore<&Core::stopAtBreakpoint>(core, op, remaining, context);
  }

  /// Shows the next operation to a function of the core.
  template <void (Core::*function)(const Op&)>
  static void showNext(Core& core, const Op* op, int64_t remaining, Context& context) {
    leave(core, op->pc, remaining - (op->position - 1));
    const auto isDiverted = core.watchForDiversion();
    (core.*function)(*op);
    if (isDiverted()) return;
    // If the plug-in has stopped or interrupted the core, or changed its code, the run ends with this block.
    if (core.leave_) core.sliceEnd_ -= std::exchange(remaining, 0);
    return next(core, op + 1, remaining, context);
  }
  static constexpr Op::Handler fetches = showNext<&Core::reportFetch>,
                               accesses = showNext<&Core::reportAccess>;

  static void copy(Core& core, const Op* op, int64_t remaining, Context& context) {
    return next(core, op + 1, remaining - core.copyLoops_[op->immediate].run(core, context, remaining),
                context);
  }

  template <Operation o, Operation then, bool chained>
  static void runTwo(Core& core, const Op* op, int64_t remaining, Context& context) {
    uint32_t result = 0;
    if (!runSimple<o, false>(core, op, context, result)) [[unlikely]]
      return accessInCore<o>(core, op, remaining, context);
    return runLast<then, chained>(core, op + 1, remaining, context, result);
  }
};

namespace {

// There is a handler for each pair of these operations.
constexpr Operation kLeading[] = {addi,  xori, ori, andi, slli, srli, srai, lui, add, sub, slt, sltu,
                                  sltiu, xor_, or_, and_, mul,  lb,   lw,   lbu, lhu, sb,  sh,  sw};
constexpr Operation kFollowing[] = {addi, xori,  ori,  andi, slli, srli, srai, lui,  add, sub, slt,
                                    sltu, sltiu, xor_, or_,  and_, mul,  lb,   lw,   lbu, lhu, sb,
                                    sh,   sw,    beq,  bne,  blt,  bge,  bltu, bgeu, jal, jalr};
constexpr size_t kFollowers = std::size(kFollowing);

constexpr auto kSingleHandlers = []<int... i>(std::integer_sequence<int, i...>) {
  return std::array{&Execute::runOne<Operation{i}>...};
}
(std::make_integer_sequence<int, kOperationCount>());

// A block is only translated if it starts with one of these.
constexpr int kCountedOperations = static_cast<int>(jalr) + 1;
constexpr auto kCountingHandlers = []<int... i>(std::integer_sequence<int, i...>) {
  return std::array{&Execute::runCounted<Operation{i}>...};
}
(std::make_integer_sequence<int, kCountedOperations>());

template <bool chained>
constexpr auto kPairHandlers = []<size_t... i>(std::index_sequence<i...>) {
  return std::array<Op::Handler, sizeof...(i)>{
      &Execute::runTwo<kLeading[i / kFollowers], kFollowing[i % kFollowers], chained>...};
}
(std::make_index_sequence<std::size(kLeading) * kFollowers>());

/// An operation's index in a list, or -1.
template <size_t n>
int indexIn(const Operation (&list)[n], Operation operation) {
  for (size_t i = 0; i < n; ++i)
    if (list[i] == operation) return i;
  return -1;
}

bool computes(const Op& op) {  // whether the next one can use its result
  return (isComputation(op.operation) || isLoad(op.operation)) && op.rd != Core::kNoResult;
}

bool commutes(Operation o) {
  return o == add || o == xor_ || o == or_ || o == and_ || o == mul || o == beq || o == bne;
}

}  // namespace

Op::Handler plainHandler(const Op& op) {
  const Op& then = *(&op + 1);  // exists, since no block ends with one of kLeading
  const int index = indexIn(kLeading, op.operation);
  const int next = index < 0 ? -1 : indexIn(kFollowing, then.operation);
  if (next < 0) return kSingleHandlers[static_cast<int>(op.operation)];
  const bool chained = computes(op) && then.rs1 == op.rd;
  return (chained ? kPairHandlers<true> : kPairHandlers<false>)[index * kFollowers + next];
}

void chooseHandlers(Op* first, Op* end) {
  for (Op* op = first; op != end; ++op) {
    if (op->handler) continue;
    if (computes(*op) && commutes(op[1].operation) && op[1].rs2 == op->rd) std::swap(op[1].rs1, op[1].rs2);
    op->handler = plainHandler(*op);
  }
}

void countRuns(const Op& first) {
  first.runs = 0;
  const int operation = static_cast<int>(first.operation);
  if (operation < kCountedOperations) first.handler = kCountingHandlers[operation];
}

void Core::enter(const Op* op, int64_t budget) {
  // Plug-ins have already heard of an instruction that had to wait for this run.
  if (std::exchange(waitingAt_, kNoAddress) == op->pc)
    while (op->handler == Execute::fetches || op->handler == Execute::accesses) ++op;
  sliceEnd_ = cycles() + budget;
  remaining_ = budget;
  op->handler(*this, op, budget, *context_);
#ifdef __x86_64__
  asm volatile("" ::: "rbx", "rbp", "r12", "r13", "r14", "r15");  // translated code changes these
#endif
}

/// Runs at most `instructions` of a block, and none after its first jump.
void Core::enterPart(const Op* block, int64_t instructions) {
  constexpr int longest = 16;  // few blocks get further before they jump
  const int most = static_cast<int>(std::min<int64_t>(instructions, longest));
  if (block->position == 0) ++block;  // skips the operation that copies at once
  Op part[longest + 1];
  int size = 0;  // copies no more than needed, since that takes as long as running
  for (bool ends = false; !ends && size < most; ++size) {
    part[size] = block[size];
    ends = block[size].operation == jal || block[size].operation == jalr;
  }
  // The first operation may run the whole block in host code, and the last one may also run the next.
  for (Op* op : {&part[0], &part[size - 1]})
    if (op->operation != fence) op->handler = kSingleHandlers[static_cast<int>(op->operation)];
  const uint32_t next = block[size].pc;
  part[size] = {.handler = kSingleHandlers[static_cast<int>(jal)],
                .immediate = static_cast<int32_t>(next),
                .pc = next,
                .position = static_cast<uint8_t>(size),
                .rd = kNoResult,
                .operation = jal};
  enter(part, 0);
}

// Operations with a special handler count as a fence, because a fence is never part of a pair.

Op outdatedOperation(uint32_t pc) { return {.handler = &Execute::outdated, .pc = pc, .operation = fence}; }

Op breakpointOperation(uint32_t pc, int position) {
  return {.handler = &Execute::breakpoint,
          .pc = pc,
          .position = static_cast<uint8_t>(position),
          .operation = fence};
}

Op costOperation(int64_t cost) { return {.handler = &Execute::addCost, .cost = cost, .operation = fence}; }

Op fetchOperation(const Op& next, uint8_t lengthBefore) {
  Op op = next;
  op.handler = Execute::fetches;
  op.rs1 = lengthBefore;
  op.operation = fence;
  return op;
}

Op accessOperation(const Op& next) {
  Op op = next;
  op.handler = Execute::accesses;
  op.operation = fence;
  return op;
}

Op copyOperation(int index, uint32_t pc) {
  return {.handler = &Execute::copy, .immediate = index, .pc = pc, .operation = fence};
}

}  // namespace pexim
