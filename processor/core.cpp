#include "core.h"

#include <algorithm>
#include <limits>
#include <span>
#include <utility>

#include "control_registers.h"
#include "copy_loop.h"
#include "known_code.h"
#include "translate.h"

namespace pexim {
namespace {

// While one instruction traps again and again, its traps are counted. At kTrapLimit, the core is locked up. A
// trap for the same address as before counts kSameTrapWeight, one for another address only 1: a program that
// searches the whole address space for memory may cause one for each page.
constexpr int kTrapLimit = 2'000'000, kSameTrapWeight = 100;

enum ContextIndex { userContext, machineContext, machineWithUserData };

}  // namespace

Core::Core(Surroundings& surroundings, uint8_t hotRuns)
    : surroundings_(surroundings),
      code_(std::make_unique<KnownCode>(memory_)),
      translator_(hotRuns ? Translator::create(*this) : nullptr),
      hotRuns_(hotRuns) {
  contextMemory_ = kt::HostPages(contexts_.size() * sizeof(Context));
  auto* context = reinterpret_cast<Context*>(contextMemory_.data());
  for (Context*& one : contexts_) one = context++;
  contexts_[machineContext]->codePrivileged = contexts_[machineContext]->dataPrivileged = true;
  contexts_[machineWithUserData]->codePrivileged = true;
  // The `pc` of an unused entry is 0. In the entry for address 0, this would look like a known target.
  for (Context* one : contexts_) one->jump(0).pc = kNoAddress;
  reset(0);
}

Core::~Core() = default;

void Core::reset(uint32_t start) {
  x.fill(0);
  pc = start;
  privileged_ = true;
  for (const ControlRegister& row : ControlRegister::all())
    if (row.value) this->*row.value = 0;
  cycleOffset_ = timeOffset_ = -cycles();
  instructionOffset_ = -instructions();
  local_.reset();
  controller_.reset();
  nonMaskable_ = sleeping_ = stopRequested_ = lockedUp_ = false;
  reservation_ = passBreakpointAt_ = waitingAt_ = kNoAddress;
  hits_.clear();
  lastTrap_.pc = kNoAddress;
  leave_ = true;
  ++diversions_;
  chooseContext();
}

// Running.

Stop Core::run(int64_t budget) {
  runEnd_ = cycles() + budget;
  while (true) {
    if (const Stop stop = findReasonToStop(); stop != Stop::Budget) return stop;
    const int64_t left = runEnd_ - cycles();
    if (left <= 0) return Stop::Budget;
    takeInterrupt();
    const uint32_t at = pc;
    const uint64_t toTimer = cyclesToTimer();
    const int64_t most = toTimer == 0 ? left : static_cast<int64_t>(std::min<uint64_t>(left, toTimer));
    // Interrupts must come at the same instruction, no matter where blocks begin or where somebody has
    // stopped the core. So no block runs past a cycle at which one may come.
    const bool isExact =
        (mie_ & kExternalInterrupt) || (toTimer && toTimer < static_cast<uint64_t>(left + kLongestBlock));
    const bool isNear = isExact && most <= kLongestBlock;
    const bool single = at == passBreakpointAt_ || (isNear && refinements_.areInUse());
    if (const Op* block = single ? nullptr : findBlock(at)) {
      isNear ? enterPart(block, most) : enter(block, isExact ? most - kLongestBlock : most);
    } else if (pc == at) {  // also if the code can't be kept
      if (const Stop stop = runNext(); stop != Stop::Budget) return stop;
    }
  }
}

Stop Core::step() {
  const Stop stop = prepareNext();
  return stop == Stop::Budget ? runNext() : stop;
}

Stop Core::runNext() {
  if (const Op* const single = findDecoded(pc, 1)) {
    if (pc == passBreakpointAt_) passBreakpointAt_ = kNoAddress;  // not if an interrupt has led elsewhere
    runEnd_ = std::max(runEnd_, cycles() + 1);
    enter(single, 0);
  }
  return findReasonToStop();
}

uint32_t Core::nextInstruction() {
  uint32_t word = 0;
  CodePage page;
  return fetch(pc, word, page) ? word : 0;
}

Stop Core::prepareNext() {
  const Stop stop = findReasonToStop();
  if (stop == Stop::Budget) takeInterrupt();
  return stop;
}

Stop Core::findReasonToStop() {
  leave_ = false;
  if (codeIsStale_) forgetCode();
  if (!outdatedCode_.empty()) forgetOutdatedCode();
  if (lockedUp_) return Stop::Lockup;
  if (!hits_.empty()) return Stop::Breakpoint;
  if (std::exchange(stopRequested_, false)) return Stop::Requested;
  if (asleep()) return Stop::Sleeping;
  sleeping_ = false;
  return Stop::Budget;
}

void Core::runUntil(uint64_t cycle) {
  if (cycle >= runEnd_) return;
  runEnd_ = cycle;
  leave_ = true;
}

void Core::jump(uint32_t address) {
  address &= ~1u;
  if (address != pc) {  // debuggers also write back what they have read
    ++diversions_;
    hits_.clear();
    // A program that has stopped continues at the new place, even if there is a breakpoint.
    if (passBreakpointAt_ == pc) passBreakpointAt_ = address;
  }
  pc = address;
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
         (controller_.hasRequest() ? kExternalInterrupt : 0);
}

bool Core::isWoken() const { return nonMaskable_ || (pendingInterrupts() & mie_); }

void Core::takeInterrupt() {
  if (std::exchange(nonMaskable_, false)) return enterHandler(static_cast<uint32_t>(Cause::NonMaskable), 0);
  if (privileged_ && !(mstatus_ & MIE)) return;
  const uint32_t pending = pendingInterrupts() & mie_;
  for (const int number : {11, 3, 7})  // external, software and timer, in the order of their priority
    if (pending >> number & 1) return enterHandler(0x80000000 | number, 0);
}

void Core::trap(Cause cause, uint32_t value) {
  const Trap now{static_cast<uint32_t>(cause), pc, value};
  // A handler whose stack has no memory traps for another address each time, which moves with the stack
  // pointer.
  const uint32_t moved = x[2] - std::exchange(stackAtTrap_, x[2]);
  const bool isSame = value == lastTrap_.value || value == lastTrap_.value + moved;
  if (pc != lastTrap_.pc) {
    repeatedTraps_ = 0;
    trapBefore_ = lastTrap_.pc == kNoAddress ? now : lastTrap_;
  } else if ((repeatedTraps_ += isSame ? kSameTrapWeight : 1) >= kTrapLimit) {
    lockedUp_ = true;
    return;
  }
  enterHandler(static_cast<uint32_t>(cause), value);
}

void Core::enterHandler(uint32_t cause, uint32_t value) {
  ++traps_;
  lastTrap_ = {cause, pc, value};
  mepc_ = pc;
  mcause_ = cause;
  mtval_ = value;
  mstatus_ = (mstatus_ & ~(MIE | MPIE | MPP)) | (mstatus_ & MIE ? MPIE : 0) | (privileged_ ? MPP : 0);
  privileged_ = true;
  sleeping_ = false;
  reservation_ = kNoAddress;
  const bool vectored = (mtvec_ & 1) && (cause >> 31) && cause != static_cast<uint32_t>(Cause::NonMaskable);
  pc = (mtvec_ & ~3u) + (vectored ? 4 * (cause & 0xff) : 0);
  chooseContext();
}

void Core::chooseContext() {
  const bool userData = (mstatus_ & MPRV) && !(mstatus_ & MPP);
  context_ = contexts_[!privileged_ ? userContext : userData ? machineWithUserData : machineContext];
}

// Breakpoints.

bool Core::hasBreakpoint(uint32_t address) const {
  return std::ranges::any_of(
      breakpoints_, [&](const Breakpoint& one) { return one.first <= address && address <= one.last; });
}

bool Core::stopAtBreakpoint(const Op&) {
  addHit({Hit::Kind::Code, pc});
  ++remaining_;  // no instruction ran
  return false;
}

void Core::setBreakpoints(std::vector<Breakpoint> code, std::vector<Watchpoint> data) {
  // Scripts set and delete thousands, one by one, so only the part that differs counts.
  std::span<const Breakpoint> before = breakpoints_, after = code;
  while (!before.empty() && !after.empty() && before.front() == after.front())
    before = before.subspan(1), after = after.subspan(1);
  while (!before.empty() && !after.empty() && before.back() == after.back())
    before = before.first(before.size() - 1), after = after.first(after.size() - 1);
  for (const auto list : {before, after})
    for (const Breakpoint& one : list) outdateCode(one.first, one.last);
  breakpoints_ = std::move(code);
  if (watchpoints_ == data) return;
  watchpoints_ = std::move(data);
  closePages(0, ~0u);
  if (translator_) translator_->forget();
  leave_ = true;
}

void Core::checkWatchpoints(const Op& op, const Access& access) {
  const bool write = access.kind == Access::Kind::Write;
  for (const Watchpoint& watchpoint : watchpoints_) {
    if (!(write ? watchpoint.onWrite : watchpoint.onRead)) continue;
    if (watchpoint.last < access.address || watchpoint.first > access.address + access.size - 1) continue;
    const uint32_t moved = access.data & (~0u >> (32 - 8 * access.size));  // without the rest of the register
    return addHit({.kind = write ? Hit::Kind::Write : Hit::Kind::Read,
                   .address = access.address,
                   .size = access.size,
                   .data = moved,
                   .next = op.pc + op.length,
                   .changed = access.changed});
  }
}

void Core::addHit(const Hit& hit) {
  hits_.push_back(hit);
  leave_ = true;
}

}  // namespace pexim
