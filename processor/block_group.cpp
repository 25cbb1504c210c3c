#include "block_group.h"

#include <algorithm>

namespace pexim {
namespace {

using Op = Core::Op;

constexpr int kMostOperations = 256;  // in one group
constexpr int kLeastOperations = 12;  // fewer are only worth it with a loop

constexpr bool readsFirst(Operation o) { return o != Operation::lui && o != Operation::jal; }
constexpr bool readsSecond(Operation o) {
  return isStore(o) || isBranch(o) || (isComputation(o) && !isImmediate(o) && o != Operation::lui);
}

/// Whether translated code runs an operation without the help of its handler.
bool isPlain(const Op& op) {
  const Operation o = op.operation;
  return isComputation(o) || ((isLoad(o) || isStore(o)) && !op.accessesDevice) || isJump(o);
}

bool isCall(const Op& op) { return alwaysJumps(op.operation) && op.rd == 1; }

}  // namespace

BlockGroup::BlockGroup(const Op* hot, Core::Context& context) {
  const auto blockAt = [&](uint32_t pc) -> const Op* {
    const Core::Context::JumpTarget& known = context.jump(pc);
    return known.pc == pc ? known.op : nullptr;
  };
  const auto follow = [&](const Op* op) {
    if (op && op->runs >= hot->runs / 8) add(op);
  };
  add(hot);
  for (size_t i = 0; i < blocks_.size(); ++i)  // add() appends to them
    for (const Op* op = blocks_[i].first; op < blocks_[i].end; ++op) {
      if (isJump(op->operation) && op->target) {
        // The target block may have moved since the last jump, because it has grown.
        if (const Op* present = blockAt(op->target->pc)) op->target = present;
        follow(op->target);
      }
      if (isCall(*op)) follow(blockAt(op->pc + op->length));
    }
  for (const Block& block : blocks_) {
    const Op& last = block.end[-1];
    const Block* next = isCall(last) ? find(last.pc + last.length) : nullptr;
    if (next) returns_.push_back(next->first);
  }
  std::ranges::sort(returns_, {}, &Op::pc);
}

void BlockGroup::add(const Op* first) {
  if (find(first->pc)) {
    loops_ = true;
    return;
  }
  for (Block& block : blocks_)
    for (const Op* op = block.first + 1; op < block.end; ++op)
      if (op->pc == first->pc) {
        operations_ -= block.end - op;
        block.end = op;
      }
  const Op* end = first;
  while (isPlain(*end) && !(end != first && find(end->pc)))
    if (alwaysJumps((end++)->operation)) break;
  const int size = end - first;
  if (size == 0 || operations_ + size > kMostOperations) return;
  operations_ += size;
  blocks_.push_back({first, end});
}

const BlockGroup::Block* BlockGroup::find(uint32_t pc) const {
  const auto found = std::ranges::find(blocks_, pc, [](const Block& block) { return block.first->pc; });
  return found == blocks_.end() ? nullptr : &*found;
}

bool BlockGroup::isWorthIt() const { return loops_ || operations_ >= kLeastOperations; }

std::array<int, Core::kRegisters> BlockGroup::registerWeights() const {
  std::vector<const Op*> loops;  // their last operations
  for (const Block& block : blocks_)
    for (const Op* op = block.first; op != block.end; ++op)
      if (isJump(op->operation) && op->operation != Operation::jalr && op->target &&
          op->target->pc <= op->pc && find(op->target->pc))
        loops.push_back(op);
  std::array<int, Core::kRegisters> weights{};
  for (const Block& block : blocks_)
    for (const Op* op = block.first; op != block.end; ++op) {
      int weight = 1;
      for (const Op* loop : loops)
        if (loop->target->pc <= op->pc && op->pc <= loop->pc && weight < 512) weight *= 8;
      if (readsFirst(op->operation)) weights[op->rs1] += weight;
      if (readsSecond(op->operation)) weights[op->rs2] += weight;
      if (writesResult(op->operation)) weights[op->rd] += weight;
    }
  weights[0] = weights[Core::kNoResult] = 0;
  return weights;
}

}  // namespace pexim
