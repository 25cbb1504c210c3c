#include "host_code.h"

#ifdef HAS_ASMJIT

#include <algorithm>
#include <bit>
#include <cstddef>
#include <span>

#include "host_registers.h"

namespace pexim {
namespace {

using asmjit::Imm;
using asmjit::Label;
using asmjit::Operand;
using asmjit::x86::CondCode;
using Op = Core::Op;
using enum Operation;
namespace Inst = x86::Inst;

constexpr CondCode conditionOf(Operation o) {
  switch (o) {
    case beq:
      return CondCode::kE;
    case bne:
      return CondCode::kNE;
    case blt:
    case slt:
    case slti:
      return CondCode::kL;
    case bge:
      return CondCode::kGE;
    case bgeu:
      return CondCode::kAE;
    default:
      return CondCode::kB;
  }
}

/// Writes the code of a group. This loop of the target becomes:
///
///   add a0, a0, a1       loop: add r9d, r10d
///   addi a1, a1, -1            add r10d, -1
///   bnez a1, loop              cmp r10d, 0
///                              je next
///                              sub r8, 3       the cycles of a round
///                              jg loop         as long as cycles remain
///
/// The code before it loads the registers. After it are the exits, which write the registers back to the
/// core.
class Writer final : HostRegisters {
 public:
  Writer(const Core& core, const Core::Context& context, const BlockGroup& group, asmjit::CodeHolder& code)
      : HostRegisters(core, group, code), context_(context), group_(group) {
    for (size_t i = 0; i < group.blocks().size(); ++i)
      labels_.push_back({code_.newLabel(), code_.newLabel()});
  }

  void write() {
    const Label enter = code_.newLabel();
    for (const BlockLabels& labels : labels_) {
      code_.bind(labels.entry);
      code_.lea(kA.r64(), x86::ptr(labels.start));
      code_.jmp(enter);
    }
    code_.bind(enter);
    code_.mov(kRemaining, kRemainingArgument);
    code_.mov(kContext, kContextArgument);
    code_.mov(kMemory, reinterpret_cast<uintptr_t>(core_.localMemory(0, 1)));
    loadAll();
    code_.jmp(kA.r64());
    for (const BlockGroup::Block& block : group_.blocks()) {
      code_.bind(startOf(block));
      for (const Op* op = block.first; op != block.end; ++op) write(*op);
      if (!alwaysJumps(block.end[-1].operation)) continueAfter(block);
    }
    writeTableAccesses();
    writeExits();
  }

  std::vector<size_t> entries() const {
    std::vector<size_t> entries;
    for (const BlockLabels& labels : labels_) entries.push_back(code_.code()->labelOffset(labels.entry));
    return entries;
  }

 private:
  struct BlockLabels {
    Label start, entry;  // the entry loads the registers
  };
  struct Exit {
    Label label;
    const Op* op;
    int cycles;  // to add back: the code has already subtracted them
    bool startsBlock = false;
  };

  struct TableAccess {
    Label start, end, leave;
    uint32_t offset;  // still to be added to the address
    const Op* op;
  };

  const Label& startOf(const BlockGroup::Block& block) const {
    return labels_[&block - group_.blocks().data()].start;
  }

  /// The second operand of a computation or a branch.
  Operand second(const Op& op) const {
    return isImmediate(op.operation) ? Operand(Imm(op.immediate)) : value(op.rs2);
  }

  void write(const Op& op) {
    switch (op.operation) {
      case lui:
        code_.emit(Inst::kIdMov, value(op.rd), Imm(op.immediate));
        return;
      case add:
        if (op.rs1 == 0) return set(op.rd, inRegister(op.rs2, kA));
        if (op.rd != op.rs1 && homes_[op.rs1].isValid() && homes_[op.rs2].isValid()) {
          code_.lea(resultRegister(op.rd), x86::ptr(homes_[op.rs1].r64(), homes_[op.rs2].r64()));
          return set(op.rd, resultRegister(op.rd));
        }
        return combine(Inst::kIdAdd, op, second(op));
      case addi:
        if (op.rd != op.rs1 && op.immediate && homes_[op.rs1].isValid()) {
          code_.lea(resultRegister(op.rd), x86::ptr(homes_[op.rs1].r64(), op.immediate));
          return set(op.rd, resultRegister(op.rd));
        }
        if (op.rd != op.rs1 && !op.immediate) return set(op.rd, inRegister(op.rs1, kA));
        return combine(Inst::kIdAdd, op, second(op));
      case sub:
        return combine(Inst::kIdSub, op, second(op));
      case xori:
      case xor_:
        return combine(Inst::kIdXor, op, second(op));
      case ori:
      case or_:
        return combine(Inst::kIdOr, op, second(op));
      case andi:
      case and_:
        return combine(Inst::kIdAnd, op, second(op));
      case mul:
        return combine(Inst::kIdImul, op, second(op));
      case slli:
      case sll:
        return shift(Inst::kIdShl, op);
      case srli:
      case srl:
        return shift(Inst::kIdShr, op);
      case srai:
      case sra:
        return shift(Inst::kIdSar, op);
      case slti:
      case slt:
      case sltiu:
      case sltu:
        code_.emit(Inst::kIdCmp, inRegister(op.rs1, kA), second(op));
        code_.set(conditionOf(op.operation), kA.r8());
        code_.movzx(resultRegister(op.rd), kA.r8());
        return set(op.rd, resultRegister(op.rd));
      case mulh:
      case mulhsu:
      case mulhu:
        return multiplyLong(op);
      case div:
      case divu:
      case rem:
      case remu:
        return divide(op);
      case lb:
      case lh:
      case lw:
      case lbu:
      case lhu:
      case sb:
      case sh:
      case sw:
        return access(op);
      case jal:
        link(op);
        return jump(op);
      case jalr:
        return jumpByRegister(op);
      default:
        if (isBranch(op.operation)) return branch(op);
        code_.reportError(asmjit::kErrorInvalidInstruction);  // the block keeps its handlers
    }
  }

  void combine(asmjit::InstId instruction, const Op& op, const Operand& second) {
    const Gp result = second == resultRegister(op.rd) && op.rs1 != op.rd ? kA : resultRegister(op.rd);
    load(result, op.rs1);
    code_.emit(instruction, result, second);
    set(op.rd, result);
  }

  /// Like the target, the host uses only the low five bits of the distance.
  void shift(asmjit::InstId instruction, const Op& op) {
    if (isImmediate(op.operation)) return combine(instruction, op, Imm(op.immediate & 31));
    load(kC, op.rs2);
    combine(instruction, op, kC.r8());
  }

  void multiplyLong(const Op& op) {
    const auto widen = [&](const Gp& to, int number, bool isSigned) {
      load(to, number);
      if (isSigned) code_.movsxd(to.r64(), to);
    };
    widen(kA, op.rs1, op.operation != mulhu);
    widen(kC, op.rs2, op.operation == mulh);
    code_.imul(kA.r64(), kC.r64());
    code_.shr(kA.r64(), 32);
    set(op.rd, kA);
  }

  /// The handler divides by 0 and -1, for which the target has special results. The host's division uses edx,
  /// which can hold a register of the target.
  void divide(const Op& op) {
    const bool isSigned = op.operation == div || op.operation == rem;
    load(kC, op.rs2);
    code_.lea(kA, x86::ptr(kC.r64(), isSigned));
    code_.cmp(kA, isSigned);
    code_.jbe(leaveAt(op));
    load(kA, op.rs1);
    code_.mov(kSavedHome, x86::edx);
    if (isSigned) {
      code_.cdq();
      code_.idiv(kC);
    } else {
      code_.xor_(x86::edx, x86::edx);
      code_.div(kC);
    }
    if (op.operation == rem || op.operation == remu) code_.mov(kA, x86::edx);
    code_.mov(x86::edx, kSavedHome);
    set(op.rd, kA);
  }

  /// Whether an access probably goes to memory on the bus, judging by the present value of its register.
  bool seemsOnBus(const Op& op) const {
    const uint32_t address = core_.x[op.rs1] + op.immediate;
    const Core::Context::Page& page = context_.pages[address >> Core::Context::kPageBits];
    return (address & OwnMemory::kUnusedAddressBits) && (page.read || page.write);
  }

  /// Most accesses go to the core's own memory, and most stores to places without code.
  void access(const Op& op) {
    const uint32_t size = sizeOf(op.operation);
    const bool stores = isStore(op.operation), checksForCode = stores && !core_.codeIsSeparate(),
               isOnBus = seemsOnBus(op);
    // As long as code is separate, only the data memory can be written directly.
    const uint32_t start = stores && !checksForCode && !isOnBus ? OwnMemory::kData : 0;
    const int32_t offset = op.immediate - start;
    if (homes_[op.rs1].isValid()) {
      code_.lea(kA, x86::ptr(homes_[op.rs1].r64(), offset));
    } else {
      load(kA, op.rs1);
      if (offset) code_.add(kA, offset);
    }
    const Label leave = leaveAt(op);
    if (checksForCode) {
      code_.mov(kC, kA);
      code_.shr(kC, 2);
      code_.cmp(x86::byte_ptr(kMemory, kC.r64(), 0, OwnMemory::kMarks), 0);
      code_.jne(leave);
    }
    if (isOnBus) return accessByTable(op, leave);
    tableAccesses_.push_back({code_.newLabel(), code_.newLabel(), leave, start, &op});
    const TableAccess& byTable = tableAccesses_.back();
    code_.test(kA, OwnMemory::kUnusedAddressBits | start | (size - 1));
    core_.hasWatchpoints() ? code_.jmp(byTable.start) : code_.jnz(byTable.start);
    transfer(op, x86::ptr(kMemory, kA.r64(), 0, start, size));
    code_.bind(byTable.end);
  }

  void writeTableAccesses() {
    for (const TableAccess& access : tableAccesses_) {
      code_.bind(access.start);
      if (access.offset) code_.add(kA, access.offset);
      accessByTable(*access.op, access.leave);
      code_.jmp(access.end);
    }
  }

  /// Finds the host's memory in the context's table of pages.
  void accessByTable(const Op& op, const Label& leave) {
    const uint32_t size = sizeOf(op.operation);
    const size_t pointer =
        offsetof(Core::Context, pages) +
        (isLoad(op.operation) ? offsetof(Core::Context::Page, read) : offsetof(Core::Context::Page, write));
    code_.mov(kC, kA);
    code_.shr(kC, Core::Context::kPageBits);
    code_.shl(kC, std::countr_zero(sizeof(Core::Context::Page)));
    code_.add(kC.r64(), kContext);
    code_.mov(kC.r64(), x86::qword_ptr(kC.r64(), pointer));
    code_.test(kC.r64(), kC.r64());
    code_.jz(leave);
    if (size > 1) {
      code_.test(kA.r8(), size - 1);
      code_.jnz(leave);
    }
    code_.add(kA.r64(), kC.r64());
    transfer(op, x86::ptr(kA.r64(), 0, size));
  }

  void transfer(const Op& op, const Mem& memory) {
    const Gp result = resultRegister(op.rd);
    switch (op.operation) {
      case lb:
      case lh:
        code_.movsx(result, memory);
        return set(op.rd, result);
      case lbu:
      case lhu:
        code_.movzx(result, memory);
        return set(op.rd, result);
      case lw:
        code_.mov(result, memory);
        return set(op.rd, result);
      default: {
        const Gp value = inRegister(op.rs2, kC);
        code_.mov(memory, memory.size() == 1 ? value.r8() : memory.size() == 2 ? value.r16() : value);
      }
    }
  }

  // Jumps.

  /// Sets the return address of a call.
  void link(const Op& op) {
    if (op.rd == Core::kNoResult) return;
    code_.mov(kA, op.pc + op.length);
    set(op.rd, kA);
  }

  void branch(const Op& op) {
    const CondCode isTaken = conditionOf(op.operation);
    code_.emit(Inst::kIdCmp, inRegister(op.rs1, kA), second(op));
    if (!op.target) {
      code_.j(isTaken, leaveAt(op));
      return;
    }
    const Label next = code_.newLabel();
    code_.j(x86::negateCond(isTaken), next);
    jump(op);
    code_.bind(next);
  }

  /// Continues at another block if cycles remain.
  void jump(const Op& op) {
    if (op.target) {
      const BlockGroup::Block* target = group_.find(op.target->pc);
      code_.sub(kRemaining, op.position);
      code_.jg(target ? startOf(*target) : leaveFor(*op.target));
    }
    code_.jmp(leaveAt(op, op.target ? op.position : 0));
  }

  /// A return most likely leads to the instruction after a call in the group, and any other jump to where it
  /// last went.
  void jumpByRegister(const Op& op) {
    load(kA, op.rs1);
    if (op.immediate) code_.add(kA, op.immediate);
    const Label none = code_.newLabel();
    if (isReturn(op))
      jumpToOneOf(group_.returns(), none, op);
    else if (op.target && group_.find(op.target->pc))
      jumpToOneOf({&op.target, 1}, none, op);
    code_.bind(none);
    jumpByTable(op);
  }

  /// Finds the block at address kA by binary search, since a group can have many calls to the same function.
  void jumpToOneOf(std::span<const Op* const> targets, const Label& none, const Op& op) {
    if (targets.size() > 1) {
      const size_t half = targets.size() / 2;
      const Label upper = code_.newLabel();
      code_.cmp(kA, targets[half]->pc);
      code_.jae(upper);
      jumpToOneOf(targets.first(half), none, op);
      code_.bind(upper);
      jumpToOneOf(targets.subspan(half), none, op);
    } else if (!targets.empty()) {
      code_.cmp(kA, targets[0]->pc);
      code_.jne(none);
      code_.sub(kRemaining, op.position);
      code_.jle(leaveAt(op, op.position));
      link(op);
      code_.jmp(startOf(*group_.find(targets[0]->pc)));
    }
  }

  void jumpByTable(const Op& op) {
    using Target = Core::Context::JumpTarget;
    constexpr size_t jumps = offsetof(Core::Context, jumps);
    code_.and_(kA, -2);
    code_.mov(kC, kA);
    code_.and_(kC, 2 * (Core::Context::kRememberedJumps - 1));
    code_.shl(kC, std::countr_zero(sizeof(Target)) - 1);
    code_.add(kC.r64(), kContext);
    code_.cmp(x86::dword_ptr(kC.r64(), jumps + offsetof(Target, pc)), kA);
    code_.jne(leaveAt(op));
    code_.sub(kRemaining, op.position);
    code_.jle(leaveAt(op, op.position));
    link(op);
    code_.mov(kOpArgument, x86::qword_ptr(kC.r64(), jumps + offsetof(Target, op)));
    code_.mov(kA.r64(), x86::qword_ptr(kOpArgument, offsetof(Op, handler)));
    code_.jmp(leave_);
  }

  void continueAfter(const BlockGroup::Block& block) {
    const BlockGroup::Block* next = group_.find(block.end->pc);
    const int cycles = next ? block.end[-1].position : 0;
    if (next) {
      code_.sub(kRemaining, cycles);
      code_.jg(startOf(*next));
    }
    code_.jmp(leaveAt(*block.end, cycles));
  }

  /// Adds an exit to another block, which may have host code of its own.
  Label leaveFor(const Op& block) {
    exits_.push_back({code_.newLabel(), &block, 0, true});
    return exits_.back().label;
  }

  /// Adds an exit to an operation's own handler, which then continues with the next operation.
  Label leaveAt(const Op& op, int cycles = 0) {
    exits_.push_back({code_.newLabel(), &op, cycles});
    return exits_.back().label;
  }

  void writeExits() {
    for (const Exit& exit : exits_) {
      code_.bind(exit.label);
      if (exit.cycles) code_.add(kRemaining, exit.cycles);
      code_.mov(kOpArgument, reinterpret_cast<uintptr_t>(exit.op));
      if (exit.startsBlock) {
        code_.mov(kA.r64(), x86::qword_ptr(kOpArgument, offsetof(Op, handler)));
      } else {
        // The first operation of a block no longer has its own handler.
        const Op::Handler handler = exit.op->position == 1 ? plainHandler(*exit.op) : exit.op->handler;
        code_.mov(kA.r64(), reinterpret_cast<uintptr_t>(handler));
      }
      code_.jmp(leave_);
    }
    code_.bind(leave_);
    storeAll();
    code_.mov(kContextArgument, kContext);
    code_.mov(kRemainingArgument, kRemaining);
    code_.jmp(kA.r64());
  }

  const Core::Context& context_;
  const BlockGroup& group_;
  const Label leave_ = code_.newLabel();  // writes the registers back to the core
  std::vector<BlockLabels> labels_;
  std::vector<TableAccess> tableAccesses_;
  std::vector<Exit> exits_;
};

/// Notes that an instruction couldn't be written, so that the code isn't used.
struct Faults final : asmjit::ErrorHandler {
  void handleError(asmjit::Error, const char*, asmjit::BaseEmitter*) override { any = true; }
  bool any = false;
};

}  // namespace

std::vector<size_t> writeHostCode(const Core& core, const Core::Context& context, const BlockGroup& group,
                                  asmjit::CodeHolder& code) {
  Faults faults;
  code.setErrorHandler(&faults);
  Writer writer(core, context, group, code);
  writer.write();
  code.setErrorHandler(nullptr);
  return faults.any ? std::vector<size_t>() : writer.entries();
}

}  // namespace pexim

#endif
