#include "core.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

#include "copy_loop.h"
#include "operations.h"

namespace pexim {
namespace {

constexpr size_t kOpCapacity = 1 << 18;
constexpr int kLongestBlock = 64;
constexpr int kTrapLimit = 100;  // traps of one instruction in a row that show that nothing else will come

// Bits of mstatus.
constexpr uint32_t MIE = 1 << 3, MPIE = 1 << 7, MPP = 3 << 11, MPRV = 1 << 17, TW = 1 << 21;
// Bits of mie and mip.
constexpr uint32_t kSoftwareInterrupt = 1 << 3, kTimerInterrupt = 1 << 7, kExternalInterrupt = 1 << 11;

constexpr Core::Trap kNoTrap{0, 1, 0};

// The semihosting convention: an ebreak between these two.
constexpr uint32_t kBeforeCall = 0x01f01013, kAfterCall = 0x40705013;

/// True for instructions after which the next one in memory never runs by itself.
bool neverGoesOn(Operation o) {
  using enum Operation;
  return o == jal || o == jalr || o == ecall || o == mret || o == illegal;
}

enum ContextIndex { userContext, machineContext, machineWithUserData };

}  // namespace

Core::Core(Surroundings& surroundings) : surroundings_(surroundings), ops_(new Op[kOpCapacity]) {
  for (auto& owner : contexts_) {
    owner.reset(static_cast<Context*>(std::calloc(1, sizeof(Context))));
    if (!owner) throw std::bad_alloc();
  }
  contexts_[machineContext]->codePrivileged = contexts_[machineContext]->dataPrivileged = true;
  contexts_[machineWithUserData]->codePrivileged = true;
  forgetCode();
  reset(0);
}

Core::~Core() = default;

void Core::reset(uint32_t start) {
  x.fill(0);
  pc = start;
  privileged_ = true;
  mstatus_ = mie_ = mtvec_ = mscratch_ = mepc_ = mcause_ = mtval_ = mcounteren_ = 0;
  cycleOffset_ = timeOffset_ = -cycles();
  instructionOffset_ = -instructions();
  local_.reset();
  controller_.reset();
  nonMaskable_ = sleeping_ = stopRequested_ = lockedUp_ = hitBreakpoint_ = false;
  reservation_ = passBreakpointAt_ = 1;
  lastTrap_ = kNoTrap;
  leave_ = wasReset_ = true;
  chooseContext();
}

// Running.

Stop Core::run(int64_t budget) {
  runEnd_ = cycles() + budget;
  if (passBreakpointAt_ == pc) {
    const Stop stop = step();
    if (stop != Stop::Budget) return stop;
  }
  while (true) {
    if (const Stop stop = reasonToStop(); stop != Stop::Budget) return stop;
    const int64_t left = runEnd_ - cycles();
    if (left <= 0) return Stop::Budget;
    const uint64_t toTimer = cyclesToTimer();
    const uint32_t at = pc;
    if (const Op* block = findBlock(at)) {
      enter(block, toTimer == 0 ? left : static_cast<int64_t>(std::min<uint64_t>(left, toTimer)));
    } else if (pc == at) {  // code that can't be kept
      if (breakpoints_.contains(at))
        stopAtBreakpoint();
      else if (const Stop stop = step(); stop != Stop::Budget)
        return stop;
    }
  }
}

Stop Core::step() {
  if (const Stop stop = reasonToStop(); stop != Stop::Budget) return stop;
  passBreakpointAt_ = pc;
  Op single[2];
  bool lasting;
  if (decode(pc, 1, single, lasting)) enter(single, 1);
  passBreakpointAt_ = 1;
  return reasonToStop();
}

void Core::enter(const Op* op, int64_t budget) {
  sliceEnd_ = cycles() + budget;
  remaining_ = budget;
  op->handler(*this, op, budget, *context_);
}

/// Does what was put off to the end of an instruction. Budget means that the core can go on.
Stop Core::reasonToStop() {
  leave_ = false;
  if (codeIsStale_) forgetCode();
  if (lockedUp_) return Stop::Lockup;
  if (std::exchange(stopRequested_, false)) return Stop::Requested;
  if (std::exchange(hitBreakpoint_, false)) return Stop::Breakpoint;
  if (asleep()) return Stop::Sleeping;
  sleeping_ = false;
  takeInterrupt();
  return Stop::Budget;
}

void Core::runUntil(uint64_t cycle) {
  if (cycle >= runEnd_) return;
  runEnd_ = cycle;
  leave_ = true;
}

void Core::jump(uint32_t address) {
  pc = address & ~1u;
  sleeping_ = false;
}

void Core::idle(uint64_t cycles) {
  sliceEnd_ += cycles;
  idleCycles_ += cycles;
}

uint64_t Core::cyclesToTimer() const {
  if (!(mie_ & kTimerInterrupt)) return std::numeric_limits<uint64_t>::max();
  return local_.compare > time() ? local_.compare - time() : 0;
}

// Traps and interrupts.

void Core::setInterrupt(int number, bool asserted) {
  controller_.setLine(number, asserted);
  leave_ = true;
}

void Core::setNonMaskableInterrupt(bool asserted) {
  nonMaskable_ = asserted;
  leave_ = true;
}

uint32_t Core::pendingInterrupts() const {
  return (local_.software ? kSoftwareInterrupt : 0) | (local_.compare <= time() ? kTimerInterrupt : 0) |
         (controller_.requests() ? kExternalInterrupt : 0);
}

bool Core::isWoken() const { return nonMaskable_ || (pendingInterrupts() & mie_); }

void Core::takeInterrupt() {
  if (std::exchange(nonMaskable_, false)) return enterHandler(static_cast<uint32_t>(Cause::NonMaskable), 0);
  if (privileged_ && !(mstatus_ & MIE)) return;
  const uint32_t pending = pendingInterrupts() & mie_;
  for (const int number : {11, 3, 7})
    if (pending >> number & 1) return enterHandler(0x80000000 | number, 0);
}

void Core::trap(Cause cause, uint32_t value) {
  repeatedTraps_ = pc == lastTrap_.pc ? repeatedTraps_ + 1 : 0;
  if (repeatedTraps_ == 0) trapBefore_ = lastTrap_;
  lastTrap_ = {static_cast<uint32_t>(cause), pc, value};
  if (repeatedTraps_ == kTrapLimit) {
    lockedUp_ = true;
    return;
  }
  enterHandler(static_cast<uint32_t>(cause), value);
}

void Core::enterHandler(uint32_t cause, uint32_t value) {
  mepc_ = pc;
  mcause_ = cause;
  mtval_ = value;
  mstatus_ = (mstatus_ & ~(MIE | MPIE | MPP)) | (mstatus_ & MIE ? MPIE : 0) | (privileged_ ? MPP : 0);
  privileged_ = true;
  reservation_ = 1;
  const bool vectored = (mtvec_ & 1) && (cause >> 31) && cause != static_cast<uint32_t>(Cause::NonMaskable);
  pc = (mtvec_ & ~3u) + (vectored ? 4 * (cause & 0xff) : 0);
  chooseContext();
}

void Core::chooseContext() {
  const bool userData = (mstatus_ & MPRV) && !(mstatus_ & MPP);
  context_ = contexts_[!privileged_ ? userContext : userData ? machineWithUserData : machineContext].get();
}

// Memory.

std::byte* Core::localMemory(uint32_t address, uint32_t size) {
  const uint32_t offset = address & 0x0fffffff;
  if (address >= 0x40000000 || offset > kMemorySize || size > kMemorySize - offset) return nullptr;
  return (address < 0x20000000 ? codeMemory_ : dataMemory_).data() + offset;
}

void Core::invalidate(uint32_t first, uint32_t last) {
  first >>= Context::kPageBits;
  last >>= Context::kPageBits;
  for (auto page = openPages_.lower_bound(first); page != openPages_.end() && *page <= last;) {
    for (auto& one : contexts_) one->pages[*page] = {};
    page = openPages_.erase(page);
  }
  const auto code = codePages_.lower_bound(first);
  if (code != codePages_.end() && *code <= last) codeIsStale_ = leave_ = true;
}

/// Lets later accesses to the page of `access` use its host memory directly.
void Core::openPage(const Access& access, const Window& window) {
  const uint32_t first = access.address & ~(Context::kPageSize - 1), last = first + Context::kPageSize - 1;
  if (!window.host || window.first > first || window.last < last) return;
  for (const Watchpoint& watchpoint : watchpoints_)
    if (watchpoint.first <= last && watchpoint.last >= first) return;
  const uintptr_t host = reinterpret_cast<uintptr_t>(window.host) - window.first;
  Context::Page& page = context_->pages[first >> Context::kPageBits];
  if (window.readable) page.read = host;
  if (window.writable) page.write = host;
  openPages_.insert(first >> Context::kPageBits);
}

Outcome Core::transfer(Access& access) {
  if (std::byte* memory = localMemory(access.address, access.size)) {
    if (access.kind == Access::Kind::Write)
      std::memcpy(memory, &access.data, access.size);
    else
      std::memcpy(&access.data, memory, access.size);
    if (access.kind != Access::Kind::Fetch) {
      const uint32_t first = access.address & ~(kMemorySize - 1);
      openPage(access, {first, first + kMemorySize - 1, localMemory(first, kMemorySize), true, true});
    }
    return Outcome::Done;
  }
  if (accessInterrupts(access)) return Outcome::Done;

  wasReset_ = false;
  const Outcome outcome = surroundings_.transfer(access);
  if (wasReset_) return Outcome::Abandoned;
  if (outcome == Outcome::Done && access.kind != Access::Kind::Fetch)
    openPage(access, surroundings_.window(access));
  return outcome;
}

bool Core::accessInterrupts(Access& access) {
  if (access.address - LocalInterruptor::kBase < LocalInterruptor::kSize) {
    const uint32_t offset = access.address - LocalInterruptor::kBase;
    uint64_t now = time();
    if (access.kind == Access::Kind::Write) {
      local_.write(offset, access.data, now);
      timeOffset_ = now - cycles();
      leave_ = true;
    } else {
      access.data = local_.read(offset, now);
    }
    return true;
  }
  if (access.address - InterruptController::kBase < InterruptController::kSize) {
    const uint32_t offset = access.address - InterruptController::kBase;
    if (access.kind == Access::Kind::Write)
      controller_.write(offset, access.data);
    else
      access.data = controller_.read(offset);
    leave_ = true;
    return true;
  }
  return false;
}

bool Core::peekInterrupts(uint32_t address, uint32_t& value) const {
  if (address - LocalInterruptor::kBase < LocalInterruptor::kSize)
    value = local_.read(address - LocalInterruptor::kBase, time());
  else if (address - InterruptController::kBase < InterruptController::kSize)
    value = controller_.peek(address - InterruptController::kBase);
  else
    return false;
  return true;
}

bool Core::transferOrTrap(Access& access, Cause onFault) {
  const Outcome outcome = transfer(access);
  if (outcome == Outcome::Fault) trap(onFault, access.address);
  if (outcome != Outcome::Done) return false;
  checkWatchpoints(access);
  return true;
}

bool Core::readMemory(uint32_t address, std::span<std::byte> to) {
  if (const std::byte* memory = localMemory(address, to.size())) {
    std::copy_n(memory, to.size(), to.begin());
    return true;
  }
  for (std::byte& byte : to) {
    Access access{.address = address++, .size = 1, .privileged = context_->dataPrivileged};
    if (transfer(access) != Outcome::Done) return false;
    byte = static_cast<std::byte>(access.data);
  }
  return true;
}

bool Core::writeMemory(uint32_t address, std::span<const std::byte> from) {
  if (std::byte* memory = localMemory(address, from.size())) {
    std::copy(from.begin(), from.end(), memory);
    return true;
  }
  for (const std::byte byte : from) {
    Access access{.address = address++,
                  .size = 1,
                  .kind = Access::Kind::Write,
                  .privileged = context_->dataPrivileged,
                  .data = std::to_integer<uint32_t>(byte)};
    if (transfer(access) != Outcome::Done) return false;
  }
  return true;
}

// Instructions off the fast path.

bool Core::loadOrStore(const Op& op) {
  const bool write = isStore(op.operation);
  Access access{.address = x[op.rs1] + op.immediate, .privileged = context_->dataPrivileged};
  if (write) access.kind = Access::Kind::Write, access.data = x[op.rs2];
  access.size = sizeOf(op.operation);
  if (access.address % access.size) {
    trap(write ? Cause::MisalignedStore : Cause::MisalignedLoad, access.address);
    return false;
  }
  if (!transferOrTrap(access, write ? Cause::StoreFault : Cause::LoadFault)) return false;
  switch (op.operation) {
    case Operation::lb:
      x[op.rd] = static_cast<int8_t>(access.data);
      break;
    case Operation::lbu:
      x[op.rd] = static_cast<uint8_t>(access.data);
      break;
    case Operation::lh:
      x[op.rd] = static_cast<int16_t>(access.data);
      break;
    case Operation::lhu:
      x[op.rd] = static_cast<uint16_t>(access.data);
      break;
    case Operation::lw:
      x[op.rd] = access.data;
      break;
    default:
      break;
  }
  return true;
}

bool Core::atomic(const Op& op) {
  Access access{.address = x[op.rs1], .privileged = context_->dataPrivileged, .exclusive = true};
  const uint32_t operand = x[op.rs2];
  const bool loads = op.operation == Operation::lr_w;
  if (access.address % 4) {
    trap(loads ? Cause::MisalignedLoad : Cause::MisalignedStore, access.address);
    return false;
  }

  if (op.operation == Operation::sc_w) {
    const bool reserved = std::exchange(reservation_, 1) == access.address;
    access.kind = Access::Kind::Write;
    access.data = operand;
    const Outcome outcome = reserved ? transfer(access) : Outcome::ExclusiveFailed;
    if (outcome == Outcome::Fault) trap(Cause::StoreFault, access.address);
    if (outcome == Outcome::Fault || outcome == Outcome::Abandoned) return false;
    if (outcome == Outcome::Done) checkWatchpoints(access);
    x[op.rd] = outcome != Outcome::Done;
    return true;
  }

  if (!transferOrTrap(access, loads ? Cause::LoadFault : Cause::StoreFault)) return false;
  const uint32_t old = access.data;
  if (loads) {
    reservation_ = access.address;
    x[op.rd] = old;
    return true;
  }
  const auto signedOld = static_cast<int32_t>(old), signedOperand = static_cast<int32_t>(operand);
  switch (op.operation) {
    case Operation::amoadd_w:
      access.data = old + operand;
      break;
    case Operation::amoxor_w:
      access.data = old ^ operand;
      break;
    case Operation::amoand_w:
      access.data = old & operand;
      break;
    case Operation::amoor_w:
      access.data = old | operand;
      break;
    case Operation::amomin_w:
      access.data = std::min(signedOld, signedOperand);
      break;
    case Operation::amomax_w:
      access.data = std::max(signedOld, signedOperand);
      break;
    case Operation::amominu_w:
      access.data = std::min(old, operand);
      break;
    case Operation::amomaxu_w:
      access.data = std::max(old, operand);
      break;
    default:
      access.data = operand;
      break;
  }
  access.kind = Access::Kind::Write;
  if (!transferOrTrap(access, Cause::StoreFault))
    return false;  // a lost reservation: the instruction runs again
  x[op.rd] = old;
  return true;
}

bool Core::illegal() {
  uint32_t instruction = 0;
  bool lasting;
  fetch(pc, instruction, lasting);
  trap(Cause::IllegalInstruction, instruction);
  return false;
}

bool Core::system(const Op& op) {
  if (breakpoints_.contains(pc) && pc != passBreakpointAt_) {
    stopAtBreakpoint();
    ++remaining_;  // nothing ran
    return false;
  }
  switch (op.operation) {
    case Operation::fence:
      return true;
    case Operation::fence_i:
      codeIsStale_ = leave_ = true;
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
      if (pc != lastTrap_.pc) lastTrap_ = kNoTrap;
      chooseContext();
      return false;
    case Operation::illegal:
      return illegal();
    default:
      return accessControlRegister(op);
  }
}

bool Core::breakpointInstruction(const Op& op) {
  uint32_t before = 0, after = 0;
  bool lasting;
  if (op.length == 4 && fetch(pc - 4, before, lasting) && before == kBeforeCall &&
      fetch(pc + 4, after, lasting) && after == kAfterCall) {
    wasReset_ = false;
    surroundings_.semihostingCall();
    return !wasReset_;
  }
  trap(Cause::Breakpoint, pc);
  return false;
}

// Control registers.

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
    if (!writeControlRegister(number, value)) return illegal();
  }
  x[op.rd] = old;
  return true;
}

bool Core::readControlRegister(uint32_t number, uint32_t& value) const {
  const uint64_t cycle = cycles() + cycleOffset_, instruction = instructions() + instructionOffset_;
  switch (number) {
    case 0x300:
      value = mstatus_;
      return true;
    case 0x301:
      value = 0x40101105;
      return true;  // RV32 with A, C, I, M and U
    case 0x304:
      value = mie_;
      return true;
    case 0x305:
      value = mtvec_;
      return true;
    case 0x306:
      value = mcounteren_;
      return true;
    case 0x340:
      value = mscratch_;
      return true;
    case 0x341:
      value = mepc_;
      return true;
    case 0x342:
      value = mcause_;
      return true;
    case 0x343:
      value = mtval_;
      return true;
    case 0x344:
      value = pendingInterrupts();
      return true;
    case 0xb00:
    case 0xc00:
      value = cycle;
      return true;
    case 0xb80:
    case 0xc80:
      value = cycle >> 32;
      return true;
    case 0xb02:
    case 0xc02:
      value = instruction;
      return true;
    case 0xb82:
    case 0xc82:
      value = instruction >> 32;
      return true;
    case 0xc01:
      value = time();
      return true;
    case 0xc81:
      value = time() >> 32;
      return true;
  }
  // What the architecture wants to be there without a function: identification, memory protection, event
  // counters.
  value = 0;
  const auto within = [&](uint32_t first, uint32_t last) { return number >= first && number <= last; };
  return number == 0x310 || number == 0x320 || within(0x323, 0x33f) || within(0x3a0, 0x3ef) ||
         within(0xb03, 0xb1f) || within(0xb83, 0xb9f) || within(0xf11, 0xf15);
}

bool Core::writeControlRegister(uint32_t number, uint32_t value) {
  const auto setCounter = [&](uint64_t& offset, uint64_t counted) {
    const uint64_t old = counted + offset;
    const uint64_t changed =
        number & 0x80 ? (old & 0xffffffff) | uint64_t{value} << 32 : (old >> 32 << 32) | value;
    offset = changed - counted;
  };
  switch (number) {
    case 0x300:
      mstatus_ = value & (MIE | MPIE | MPP | MPRV | TW);
      if ((mstatus_ & MPP) != MPP) mstatus_ &= ~MPP;
      chooseContext();
      leave_ = true;
      return true;
    case 0x304:
      mie_ = value & (kSoftwareInterrupt | kTimerInterrupt | kExternalInterrupt);
      leave_ = true;
      return true;
    case 0x305:
      mtvec_ = value & ~2u;
      return true;
    case 0x306:
      mcounteren_ = value & 7;
      return true;
    case 0x340:
      mscratch_ = value;
      return true;
    case 0x341:
      mepc_ = value & ~1u;
      return true;
    case 0x342:
      mcause_ = value;
      return true;
    case 0x343:
      mtval_ = value;
      return true;
    case 0xb00:
    case 0xb80:
      setCounter(cycleOffset_, cycles());
      return true;
    case 0xb02:
    case 0xb82:
      setCounter(instructionOffset_, instructions());
      return true;
  }
  return number >> 10 != 3;  // the others ignore it, but for those that can only be read
}

// Breakpoints.

void Core::stopAtBreakpoint() {
  lastHit_ = {Hit::Kind::Code, pc, 0, 0};
  passBreakpointAt_ = pc;
  hitBreakpoint_ = true;
}

void Core::setBreakpoints(std::set<uint32_t> code, std::vector<Watchpoint> data) {
  breakpoints_ = std::move(code);
  watchpoints_ = std::move(data);
  codeIsStale_ = leave_ = true;
  invalidate(0, ~0u);
}

void Core::checkWatchpoints(const Access& access) {
  const bool write = access.kind == Access::Kind::Write;
  for (const Watchpoint& watchpoint : watchpoints_) {
    if (!(write ? watchpoint.onWrite : watchpoint.onRead)) continue;
    if (watchpoint.last < access.address || watchpoint.first > access.address + access.size - 1) continue;
    lastHit_ = {write ? Hit::Kind::Write : Hit::Kind::Read, access.address, access.size, access.data};
    hitBreakpoint_ = leave_ = true;
  }
}

// Decoded code.

/// Reads one instruction; if an address doesn't answer, that address, and returns false. `lasting` turns
/// false for code that can change without notice.
bool Core::fetch(uint32_t address, uint32_t& instruction, bool& lasting) {
  lasting = true;
  const auto half = [&](uint32_t at) -> bool {
    Access access{
        .address = at, .size = 2, .kind = Access::Kind::Fetch, .privileged = context_->codePrivileged};
    if (transfer(access) != Outcome::Done) {
      instruction = at;
      return false;
    }
    if (!localMemory(at, 2) && !surroundings_.window(access).host) lasting = false;
    instruction |= (access.data & 0xffff) << (at == address ? 0 : 16);
    return true;
  };
  instruction = 0;
  return half(address) && ((instruction & 3) != 3 || half(address + 2));
}

/// The block that starts at an address; null after a fault, and for code that can't be kept.
const Core::Op* Core::findBlock(uint32_t address) {
  Context::JumpTarget& known = context_->jump(address);
  if (known.pc == address) return known.op;
  const Op*& block = blocks_[address | context_->codePrivileged];
  if (!block) {
    if (opsUsed_ + kLongestBlock + 2 > kOpCapacity) {
      codeIsStale_ = leave_ = true;
      return nullptr;
    }
    bool lasting;
    const int count = decode(address, kLongestBlock, &ops_[opsUsed_], lasting);
    if (!count || !lasting) return nullptr;
    block = &ops_[opsUsed_];
    opsUsed_ += count;
  }
  known = {address, block};
  return block;
}

/// Decodes up to `limit` instructions in a row and returns the number of operations; 0 if the first one can't
/// be fetched, which traps.
int Core::decode(uint32_t address, int limit, Op* first, bool& lasting) {
  Op* op = first;
  uint32_t known = 1, values[32] = {};  // the registers whose contents the block itself has set
  uint32_t at = address;
  for (int position = 1;; ++position) {
    uint32_t word;
    bool ends = position > limit;
    if (!ends && !fetch(at, word, lasting)) {
      if (position == 1) {
        trap(Cause::FetchFault, word);
        return 0;
      }
      ends = true;
    }
    if (position == 1 || at % Context::kPageSize < 4) codePages_.insert(at >> Context::kPageBits);
    if (ends) {  // go on in another block
      *op++ = {
          nullptr, nullptr,       static_cast<int32_t>(at), at, static_cast<uint16_t>(position - 1), 32, 0, 0,
          0,       Operation::jal};
      break;
    }
    const Instruction instruction = pexim::decode(word);
    Operation operation = instruction.operation;
    int32_t immediate = instruction.immediate;
    if (isBranch(operation) || operation == Operation::jal || operation == Operation::auipc) immediate += at;
    if (operation == Operation::auipc) operation = Operation::lui;
    if (operation == Operation::addi && (known >> instruction.rs1 & 1)) {
      operation = Operation::lui;
      immediate += values[instruction.rs1];
    }
    if (breakpoints_.contains(at) && at != passBreakpointAt_) operation = Operation::illegal;
    const uint8_t rd = instruction.rd ? instruction.rd : 32;
    *op++ = {
        nullptr,         nullptr,         immediate,          at,       static_cast<uint16_t>(position), rd,
        instruction.rs1, instruction.rs2, instruction.length, operation};

    if (operation == Operation::lui)
      known |= 1u << instruction.rd, values[instruction.rd] = instruction.rd ? immediate : 0;
    else if (instruction.rd)
      known &= ~(1u << instruction.rd);
    if (operation == Operation::ebreak) known = 1;  // the host may have answered
    at += instruction.length;
    if (neverGoesOn(operation)) break;
  }
  chooseHandlers(first, op);
  if (const auto loop = limit == kLongestBlock ? CopyLoop::find(first, op) : std::nullopt) {
    std::copy_backward(first, op, op + 1);
    ++op;
    *first = copyOperation(static_cast<int>(copyLoops_.size()), address);
    copyLoops_.push_back(*loop);
  }
  return op - first;
}

void Core::forgetCode() {
  codeIsStale_ = false;
  blocks_.clear();
  codePages_.clear();
  opsUsed_ = 0;
  copyLoops_.clear();
  for (auto& one : contexts_)
    for (Context::JumpTarget& jump : one->jumps) jump.pc = 1;
}

}  // namespace pexim
