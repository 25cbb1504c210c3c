#include "decoded_code.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "copy_loop.h"

namespace pexim {
namespace {

/// True for instructions after which the next one in memory never runs by itself.
bool neverGoesOn(Operation o) {
  using enum Operation;
  return o == jal || o == jalr || o == ecall || o == mret || o == illegal;
}

constexpr int64_t kCycle = int64_t{1} << 32;  // as in Op::cost

}  // namespace

/// What an instruction costs beyond one cycle. A cost that is none counts as one, so that time goes on.
int64_t Core::extraCost(uint32_t instruction) const {
  constexpr double longest = 1 << 30;
  const double cycles = costs_(instruction);
  if (!(cycles > 0)) return 0;
  return std::max<int64_t>(1, std::llround(std::min(cycles, longest) * kCycle)) - kCycle;
}

/// Reads one instruction; if an address doesn't answer, that address, and returns false. `lasting` turns
/// false for code that can change without notice.
bool Core::fetch(uint32_t address, uint32_t& instruction, bool& lasting) {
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
    if (opsUsed_ + operationsFor(kLongestBlock) > kOpCapacity) {
      codeIsStale_ = leave_ = true;
      return nullptr;
    }
    bool lasting = true;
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
  // With costs, the time that instructions take passes before the next operation that can leave the block or
  // see the time.
  int64_t cost = 0, costSoFar = 0, blockCost = 0;
  const auto passTime = [&] {
    if (costSoFar) *op++ = costOperation(std::exchange(costSoFar, 0));
  };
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
    if (costs_ && !ends) {
      cost = extraCost(word);
      blockCost += kCycle + cost;
      ends = position > 1 && blockCost > kLongestBlock * kCycle;
    }
    if (position == 1 || at % Context::kPageSize < 4) codePages_.insert(at >> Context::kPageBits);
    if (ends) {  // go on in another block
      passTime();
      *op++ = {
          nullptr, nullptr,       static_cast<int32_t>(at), at, static_cast<uint16_t>(position - 1), 32, 0, 0,
          0,       Operation::jal};
      break;
    }
    if (breakpoints_.contains(at) && at != passBreakpointAt_) {
      passTime();
      *op++ = breakpointOperation(at, position);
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
    if (isJump(operation)) costSoFar += std::exchange(cost, 0);  // its own time passes, too
    if (!isComputation(operation)) passTime();
    const uint8_t rd = instruction.rd ? instruction.rd : 32;
    *op++ = {
        nullptr,         nullptr,         immediate,          at,       static_cast<uint16_t>(position), rd,
        instruction.rs1, instruction.rs2, instruction.length, operation};
    if (cost) {
      op[-1].cost = cost;  // should the block end with it
      costSoFar += cost;
    }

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
    for (Context::JumpTarget& jump : one->jumps) jump.pc = kNoAddress;
}

}  // namespace pexim
