#include "copy_loop.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace pexim {

std::optional<CopyLoop> CopyLoop::find(const Core::Op* first, const Core::Op* end) {
  CopyLoop loop;
  const Core::Op *load = nullptr, *store = nullptr;
  uint32_t loadSize = 0;
  const Core::Op* op = first;
  for (; op != end && op->operation != Operation::bne; ++op) {
    const Core::Op*& access = isLoad(op->operation) ? load : store;
    if (op->operation == Operation::addi && op->rd == op->rs1) {
      loop.steps_[op->rd] += op->immediate;
    } else if ((isLoad(op->operation) || isStore(op->operation)) && !access) {
      access = op;
      // If the loop has already stepped the base register, that is part of the offset.
      (isLoad(op->operation) ? loop.from_ : loop.to_) =
          Place{op->rs1, static_cast<uint32_t>(op->immediate + loop.steps_[op->rs1])};
      (isLoad(op->operation) ? loadSize : loop.unit_) = sizeOf(op->operation);
    } else {
      return {};
    }
  }
  if (op == end || static_cast<uint32_t>(op->immediate) != first->pc || !store) return {};
  loop.left_ = op->rs1;
  loop.right_ = op->rs2;
  loop.length_ = op->position;
  loop.value_ = store->rs2;
  loop.copies_ = load;
  const auto step = [&](uint8_t number) { return static_cast<uint32_t>(loop.steps_[number]); };
  if (step(loop.value_) || step(loop.to_.base) != loop.unit_ || step(loop.left_) == step(loop.right_))
    return {};
  if (!load) return loop;

  // Only the store may use the loaded value, and it must come after the load.
  const uint8_t loaded = load->rd;
  const bool isUsed =
      loaded == loop.from_.base || loaded == loop.to_.base || loaded == loop.left_ || loaded == loop.right_;
  if (loaded != loop.value_ || isUsed || load > store || loadSize != loop.unit_ ||
      step(loop.from_.base) != loop.unit_)
    return {};
  loop.extendsSign_ = load->operation == Operation::lb || load->operation == Operation::lh;
  return loop;
}

int64_t CopyLoop::run(Core& core, const Core::Context& context, int64_t remaining) const {
  constexpr uint32_t pageSize = Core::Context::kPageSize;
  const auto roundsInPage = [&](uint32_t address) { return (pageSize - address % pageSize) / unit_; };
  const uint32_t target = core.x[to_.base] + to_.offset, source = core.x[from_.base] + from_.offset;

  // The number of rounds until the registers are equal. If they miss each other, the loop runs for more
  // rounds than fit into a page.
  const int32_t approach = steps_[left_] - steps_[right_];
  const uint32_t distance = approach > 0 ? core.x[right_] - core.x[left_] : core.x[left_] - core.x[right_];
  const uint32_t speed = std::abs(approach);
  int64_t rounds = std::min<int64_t>(distance && distance % speed == 0 ? distance / speed - 1 : pageSize,
                                     remaining / length_ - 1);
  rounds = std::min<int64_t>(rounds, roundsInPage(target));
  if (copies_) rounds = std::min<int64_t>(rounds, roundsInPage(source));
  constexpr int64_t kFewestRounds = 4;  // fewer aren't worth the checks
  if (rounds < kFewestRounds || target % unit_) return 0;

  const uintptr_t targetPage = context.pages[target / pageSize].write;
  if (!targetPage) return 0;
  auto* const targetMemory = reinterpret_cast<std::byte*>(targetPage + target);
  const size_t size = rounds * unit_;
  if (core.holdsCode(target, size)) return 0;
  if (copies_) {
    const uintptr_t sourcePage = context.pages[source / pageSize].read;
    if (!sourcePage || source % unit_) return 0;
    auto* const sourceMemory = reinterpret_cast<const std::byte*>(sourcePage + source);
    if (targetMemory > sourceMemory && targetMemory < sourceMemory + size)
      return 0;  // the loop reads what it has written itself
    std::memmove(targetMemory, sourceMemory, size);
    uint32_t last = 0;
    std::memcpy(&last, targetMemory + size - unit_, unit_);
    const int unused = 32 - 8 * unit_;
    core.x[value_] = extendsSign_ ? static_cast<int32_t>(last << unused) >> unused : last;
  } else if (unit_ == 1) {
    std::memset(targetMemory, static_cast<uint8_t>(core.x[value_]), size);
  } else {
    for (size_t done = 0; done < size; done += unit_)
      std::memcpy(targetMemory + done, &core.x[value_], unit_);
  }
  for (int number = 1; number < 32; ++number)
    core.x[number] += steps_[number] * static_cast<uint32_t>(rounds);
  return rounds * length_;
}

}  // namespace pexim
