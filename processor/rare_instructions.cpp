// What the fast path in execute.cpp leaves to functions of the core: accesses that need more than a host
// pointer, atomic instructions, and system instructions.

#include <utility>

#include "compute.h"
#include "control_registers.h"
#include "known_code.h"

namespace pexim {
namespace {

// A semihosting call is an ebreak between these two instructions.
constexpr uint32_t kBeforeCall = 0x01f01013, kAfterCall = 0x40705013;

}  // namespace

/// An access that resets the core hits breakpoints, too, so that users find out who resets the board.
Outcome Core::transferOrTrap(const Op& op, Access& access, Cause onFault) {
  const Outcome outcome = transfer(access);
  const bool wasMade = outcome == Outcome::Done || outcome == Outcome::Abandoned;
  if (wasMade && !watchpoints_.empty()) checkWatchpoints(op, access);
  if (outcome == Outcome::Done && refinements_.accessed && access.page &&
      !std::exchange(accessIsReported_, true))
    refinements_.accessed(access.address);
  // A store can lose its reservation without a fault. An exclusive load fails only where nothing keeps
  // reservations.
  if (outcome == Outcome::Fault || (outcome == Outcome::ExclusiveFailed && access.kind == Access::Kind::Read))
    trap(onFault, access.address);
  return outcome;
}

template <Operation o>
bool Core::loadOrStore(const Op& op) {
  constexpr bool write = isStore(o);
  Access access{.address = x[op.rs1] + op.immediate,
                .size = sizeOf(o),
                .kind = write ? Access::Kind::Write : Access::Kind::Read,
                .privileged = context_->dataPrivileged};
  if (write) access.data = x[op.rs2];
  if (access.address % sizeOf(o)) {
    trap(write ? Cause::MisalignedStore : Cause::MisalignedLoad, access.address);
    return false;
  }
  if (transferOrTrap(op, access, write ? Cause::StoreFault : Cause::LoadFault) != Outcome::Done) return false;
  op.accessesDevice = !access.page;
  if (!write) x[op.rd] = extend(o, access.data);
  return true;
}
// The handlers in execute.cpp use these.
template bool Core::loadOrStore<Operation::lb>(const Op&);
template bool Core::loadOrStore<Operation::lh>(const Op&);
template bool Core::loadOrStore<Operation::lw>(const Op&);
template bool Core::loadOrStore<Operation::lbu>(const Op&);
template bool Core::loadOrStore<Operation::lhu>(const Op&);
template bool Core::loadOrStore<Operation::sb>(const Op&);
template bool Core::loadOrStore<Operation::sh>(const Op&);
template bool Core::loadOrStore<Operation::sw>(const Op&);

bool Core::atomic(const Op& op) {
  Access access{.address = x[op.rs1], .privileged = context_->dataPrivileged, .exclusive = true};
  const uint32_t operand = x[op.rs2];
  const bool loads = op.operation == Operation::lr_w;
  if (access.address % 4) {
    trap(loads ? Cause::MisalignedLoad : Cause::MisalignedStore, access.address);
    return false;
  }

  if (op.operation == Operation::sc_w) {
    const bool reserved = std::exchange(reservation_, kNoAddress) == access.address;
    access.kind = Access::Kind::Write;
    access.data = operand;
    const Outcome outcome =
        reserved ? transferOrTrap(op, access, Cause::StoreFault) : Outcome::ExclusiveFailed;
    if (outcome == Outcome::Fault || outcome == Outcome::Abandoned) return false;
    x[op.rd] = outcome != Outcome::Done;
    return true;
  }

  if (!loads) {
    Access change = access;
    change.data = operand;
    const Outcome outcome = performAtomicOnBus(change, op.operation);
    if (outcome == Outcome::Fault) trap(Cause::StoreFault, access.address);
    if (outcome == Outcome::Done) {
      access.data = change.data;
      checkWatchpoints(op, access);
      access.kind = Access::Kind::Write;
      access.data = compute(op.operation, change.data, operand);
      checkWatchpoints(op, access);
      x[op.rd] = change.data;
    }
    if (outcome != Outcome::NotServed) return outcome == Outcome::Done;
  }

  if (transferOrTrap(op, access, loads ? Cause::LoadFault : Cause::StoreFault) != Outcome::Done) return false;
  const uint32_t old = access.data;
  if (loads) {
    reservation_ = access.address;
    x[op.rd] = old;
    return true;
  }
  access.data = compute(op.operation, old, operand);
  access.kind = Access::Kind::Write;
  if (transferOrTrap(op, access, Cause::StoreFault) != Outcome::Done)
    return false;  // a lost reservation: the instruction runs again
  x[op.rd] = old;
  return true;
}

bool Core::illegal() {
  uint32_t instruction = 0;
  CodePage page;
  if (fetch(pc, instruction, page)) trap(Cause::IllegalInstruction, instruction);
  return false;
}

bool Core::system(const Op& op) {
  switch (op.operation) {
    case Operation::fence_i:
      code_->compareBus([this](uint32_t address) { outdateCode(address, address); });
      return true;
    case Operation::ecall:
      trap(privileged_ ? Cause::MachineCall : Cause::UserCall, 0);
      return false;
    case Operation::ebreak:
      return breakpointInstruction(op);
    case Operation::wfi:
      if (!privileged_ && (mstatus_ & TW)) return illegal();
      sleeping_ = leave_ = true;
      return true;
    case Operation::mret:
      if (!privileged_) return illegal();
      privileged_ = mstatus_ & MPP;
      mstatus_ = (mstatus_ & ~(MIE | MPP | (privileged_ ? 0 : MPRV))) | (mstatus_ & MPIE ? MIE : 0) | MPIE;
      pc = mepc_;
      lastTrap_.pc = kNoAddress;
      // An interrupt may come before the breakpoint is passed. Its handler then returns to the breakpoint.
      if (pc != passBreakpointAt_) passBreakpointAt_ = kNoAddress;
      chooseContext();
      return false;
    case Operation::illegal:
      return illegal();
    default:
      return accessControlRegister(op);
  }
}

bool Core::breakpointInstruction(const Op& op) {
  const auto isDiverted = watchForDiversion();
  uint32_t before = 0, after = 0;
  CodePage page;
  const bool isCall = op.length == 4 && fetch(pc - 4, before, page) && before == kBeforeCall &&
                      fetch(pc + 4, after, page) && after == kAfterCall;
  const auto answer = isCall ? surroundings_.semihostingCall() : std::nullopt;
  if (isDiverted()) return false;
  if (answer)
    x[10] = *answer;
  else if (isCall)
    ++remaining_, passBreakpoint();  // no instruction ran, and the next run repeats this one
  else
    trap(Cause::Breakpoint, pc);
  return answer.has_value();
}

bool Core::accessControlRegister(const Op& op) {
  const uint32_t number = op.immediate;
  const bool immediate = op.operation >= Operation::csrrwi;
  const uint32_t operand = immediate ? op.rs1 : x[op.rs1];
  const bool always = op.operation == Operation::csrrw || op.operation == Operation::csrrwi;
  const bool writes = always || op.rs1 != 0;

  uint32_t old = 0;
  const bool allowed = privileged_ || (number >> 8 & 3) == 0;
  const bool countersAllowed = privileged_ || (number & 0x1f) > 2 || (mcounteren_ >> (number & 0x1f) & 1);
  if (!allowed || !countersAllowed || !readControlRegister(number, old)) return illegal();
  if (writes) {
    uint32_t value = operand;
    if (op.operation == Operation::csrrs || op.operation == Operation::csrrsi) value = old | operand;
    if (op.operation == Operation::csrrc || op.operation == Operation::csrrci) value = old & ~operand;
    --remaining_;  // a counter that is written starts after this instruction
    const bool writable = writeControlRegister(number, value);
    ++remaining_;
    if (!writable) return illegal();
  }
  x[op.rd] = old;
  return true;
}

}  // namespace pexim
