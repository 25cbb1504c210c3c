#include "decoded_code.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "cache_tags.h"
#include "copy_loop.h"
#include "known_code.h"
#include "translate.h"

namespace pexim {
namespace {

/// True for instructions that never continue with the next one in memory.
bool neverContinues(Operation o) {
  using enum Operation;
  return o == jal || o == jalr || o == ecall || o == mret || o == illegal;
}

constexpr int64_t kCycle = int64_t{1} << 32;  // as in Op::cost

/// What an instruction costs beyond one cycle. A cost of 0 or less counts as one cycle, so that time passes.
int64_t extraCost(const Core::Refinements& refinements, uint32_t instruction) {
  constexpr double longest = 1 << 30;
  const double cycles = refinements.cost ? refinements.cost(instruction) : 0;
  if (!(cycles > 0)) return 0;
  // Rounded up, so that ten times 0.4 is 4.
  return static_cast<int64_t>(std::ceil(std::min(cycles, longest) * kCycle)) - kCycle;
}

/// Writes the operations of a block, and between them those that performance plug-ins need.
class BlockWriter {
 public:
  BlockWriter(Core::Op* first, const Core::Refinements& refinements)
      : end_(first), refinements_(refinements) {}

  /// `cost` is what the instruction takes beyond one cycle.
  void add(Core::Op op, int64_t cost = 0) {
    if (refinements_.fetched && op.length) reportFetch(op);
    // The costs so far are added before the next operation that can leave the block or look at the time. This
    // includes a jump's own cost. Other operations also store theirs, in case the block is left there.
    if (isJump(op.operation)) costSoFar_ += std::exchange(cost, 0);
    if (!isComputation(op.operation)) addCosts();
    if (cost) op.cost = cost;
    costSoFar_ += cost;
    if (refinements_.accessed && (isLoad(op.operation) || isStore(op.operation) || isAtomic(op.operation)))
      *end_++ = accessOperation(op);
    *end_++ = op;
  }
  Core::Op* end() const { return end_; }

 private:
  void reportFetch(const Core::Op& op) {
    const uint32_t line = op.pc / CacheTags::kLineSize;
    if (!lengthBefore_ || line != line_) {
      addCosts();
      *end_++ = fetchOperation(op, lengthBefore_);
    }
    line_ = line;
    lengthBefore_ = op.length;
  }
  void addCosts() {
    if (costSoFar_) *end_++ = costOperation(std::exchange(costSoFar_, 0));
  }

  Core::Op* end_;
  const Core::Refinements& refinements_;
  int64_t costSoFar_ = 0;
  uint32_t line_ = 0;
  uint8_t lengthBefore_ = 0;  // 0 at the start
};

}  // namespace

/// Reads one instruction. If an access fails, it returns false and sets `instruction` to the address. `page`
/// is that of the instruction before, if there was one.
bool Core::fetch(uint32_t address, uint32_t& instruction, CodePage& page) {
  const auto half = [&](uint32_t at) -> bool {
    const uint32_t number = at / Context::kPageSize;
    uint16_t data = 0;
    if (page.host && page.number == number) {
      std::memcpy(&data, page.host + at % Context::kPageSize, sizeof data);
    } else {
      Access access{
          .address = at, .size = 2, .kind = Access::Kind::Fetch, .privileged = context_->codePrivileged};
      if (transfer(access) != Outcome::Done) {
        instruction = at;
        return false;
      }
      data = access.data;
      page = {number, access.isShared ? nullptr : access.page, page.lasting && access.page};
      if (access.page && !localMemory(at, 2)) code_->setBusPage(at, access.page);
    }
    instruction |= uint32_t{data} << (at == address ? 0 : 16);
    return true;
  };
  instruction = 0;
  return half(address) && ((instruction & 3) != 3 || half(address + 2));
}

/// The block that starts at an address; null after a fault, and for code that can't be kept.
const Core::Op* Core::findBlock(uint32_t address) {
  Context::JumpTarget& known = context_->jump(address);
  if (known.pc == address) return known.op;
  const Op* block = findDecoded(address, kLongestBlock);
  if (block) known = {address, block};
  return block;
}

/// The same for a block of up to `limit` instructions. With a limit of 1, this also returns an instruction
/// that can't be kept. Run it at once, because the next call overwrites it.
const Core::Op* Core::findDecoded(uint32_t address, int limit) {
  // The lowest bit of an instruction's address is always 0.
  const uint64_t key = uint64_t(limit) << 32 | address | context_->codePrivileged;
  const bool passesBreakpoint = address == passBreakpointAt_;
  if (const Op* known = passesBreakpoint ? nullptr : code_->find(key)) return known;
  Op* const decoded = copyLoops_.size() < kMostCopyLoops ? code_->room(operationsFor(limit)) : nullptr;
  if (!decoded) {
    codeIsStale_ = leave_ = true;
    return nullptr;
  }
  CodePage page;
  const int count = decode(address, limit, decoded, page);
  if (!count) return nullptr;
  if (!page.lasting || passesBreakpoint) return limit == 1 ? decoded : nullptr;
  if (limit > 1 && translator_ && !refinements_.areInUse()) countRuns(*decoded);
  if ((address & ~OwnMemory::kRegionSize) >= kMemorySize) mixCodeAndData();
  return code_->keep(key, address, count);
}

/// Decodes up to `limit` instructions in a row and returns the number of operations. Returns 0 if fetching
/// the first one has trapped, or the core was diverted.
int Core::decode(uint32_t address, int limit, Op* first, CodePage& page) {
  BlockWriter block(first, refinements_);
  uint32_t known = 1, values[32] = {};  // registers with known values, and these values
  int64_t cycles = 0;
  uint32_t at = address;
  const auto isDiverted = watchForDiversion();
  for (int position = 1;; ++position) {
    uint32_t word;
    bool ends = position > limit || !page.lasting;
    if (!ends && !fetch(at, word, page)) {
      if (isDiverted()) return 0;
      if (position == 1) {
        trap(Cause::FetchFault, word);
        return 0;
      }
      ends = true;
    }
    const int64_t cost = ends ? 0 : extraCost(refinements_, word);
    cycles += kCycle + cost;
    if (cycles > kLongestBlock * kCycle && position > 1) ends = true;
    if (ends) {  // continue in another block
      block.add({.immediate = static_cast<int32_t>(at),
                 .pc = at,
                 .position = static_cast<uint8_t>(position - 1),
                 .rd = kNoResult,
                 .operation = Operation::jal});
      break;
    }
    if (hasBreakpoint(at) && (position > 1 || at != passBreakpointAt_)) {
      block.add(breakpointOperation(at, position));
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
    block.add({.immediate = immediate,
               .pc = at,
               .position = static_cast<uint8_t>(position),
               .rd = instruction.rd ? instruction.rd : kNoResult,
               .rs1 = instruction.rs1,
               .rs2 = instruction.rs2,
               .length = instruction.length,
               .operation = operation},
              cost);

    if (operation == Operation::lui)
      known |= 1u << instruction.rd, values[instruction.rd] = instruction.rd ? immediate : 0;
    else if (instruction.rd)
      known &= ~(1u << instruction.rd);
    if (operation == Operation::ebreak) known = 1;  // a semihosting call may have changed a0
    at += instruction.length;
    if (neverContinues(operation)) break;
  }
  Op* end = block.end();
  chooseHandlers(first, end);
  if (const auto loop = limit == kLongestBlock ? CopyLoop::find(first, end) : std::nullopt) {
    std::copy_backward(first, end, end + 1);
    ++end;
    *first = copyOperation(static_cast<int>(copyLoops_.size()), address);
    copyLoops_.push_back(*loop);
  }
  return end - first;
}

/// From now on, all stores check whether they overwrite code.
void Core::mixCodeAndData() {
  if (std::exchange(codeIsSeparate_, false) && translator_) translator_->forget();
}

/// Makes the core decode the code of a range again before the next instruction.
void Core::outdateCode(uint32_t first, uint32_t last) {
  if (!code_->hasCodeIn(first, last)) return;
  outdatedCode_.push_back({first, last});
  leave_ = true;
}

void Core::forgetOutdatedCode() {
  for (const auto& [first, last] : std::exchange(outdatedCode_, {}))
    code_->outdate(first, last, [this](const KnownCode::Block& block) {
      for (Context* one : contexts_) one->jump(block.address).pc = kNoAddress;
      if (translator_) translator_->forget(block.first);
      *block.first = outdatedOperation(block.address);
    });
}

void Core::forgetCode() {
  codeIsStale_ = false;
  if (translator_) translator_->forget();
  outdatedCode_ = {{0, ~0u}};
  forgetOutdatedCode();
  code_->clear();
  copyLoops_.clear();
}

}  // namespace pexim
