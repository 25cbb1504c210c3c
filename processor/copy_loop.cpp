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
      loop.steps[op->rd] += op->immediate;
    } else if ((isLoad(op->operation) || isStore(op->operation)) && !access) {
      access = op;
      // A step before the access counts for it.
      (isLoad(op->operation) ? loop.from : loop.to) = {
          op->rs1, static_cast<uint32_t>(op->immediate + loop.steps[op->rs1])};
      (isLoad(op->operation) ? loadSize : loop.unit) = sizeOf(op->operation);
    } else {
      return {};
    }
  }
  if (op == end || static_cast<uint32_t>(op->immediate) != first->pc || !store) return {};
  loop.left = op->rs1;
  loop.right = op->rs2;
  loop.length = op->position;
  loop.value = store->rs2;
  loop.copies = load;
  const auto step = [&](uint8_t number) { return static_cast<uint32_t>(loop.steps[number]); };
  if (step(loop.value) || step(loop.to.base) != loop.unit || step(loop.left) == step(loop.right)) return {};
  if (!load) return loop;

  // What is loaded must go nowhere but to the store, which must come after it.
  const uint8_t loaded = load->rd;
  const bool isUsed =
      loaded == loop.from.base || loaded == loop.to.base || loaded == loop.left || loaded == loop.right;
  if (loaded != loop.value || isUsed || load > store || loadSize != loop.unit ||
      step(loop.from.base) != loop.unit)
    return {};
  loop.extendsSign = load->operation == Operation::lb || load->operation == Operation::lh;
  return loop;
}

int64_t CopyLoop::run(Core& core, const Core::Context& context, int64_t remaining) const {
  constexpr uint32_t pageSize = Core::Context::pageSize;
  const auto roundsInPage = [&](uint32_t address) { return (pageSize - address % pageSize) / unit; };
  const uint32_t target = core.x[to.base] + to.offset, source = core.x[from.base] + from.offset;

  // The rounds until the registers are equal. If they pass each other, that is further away than a page.
  const int32_t approach = steps[left] - steps[right];
  const uint32_t distance = approach > 0 ? core.x[right] - core.x[left] : core.x[left] - core.x[right];
  const uint32_t speed = std::abs(approach);
  int64_t rounds = std::min<int64_t>(distance && distance % speed == 0 ? distance / speed - 1 : pageSize,
                                     remaining / length - 1);
  rounds = std::min<int64_t>(rounds, roundsInPage(target));
  if (copies) rounds = std::min<int64_t>(rounds, roundsInPage(source));
  if (rounds < 4 || target % unit) return 0;

  const uintptr_t targetPage = context.pages[target / pageSize].write;
  if (!targetPage) return 0;
  auto* const targetMemory = reinterpret_cast<std::byte*>(targetPage + target);
  const size_t size = rounds * unit;
  if (copies) {
    const uintptr_t sourcePage = context.pages[source / pageSize].read;
    if (!sourcePage || source % unit) return 0;
    auto* const sourceMemory = reinterpret_cast<const std::byte*>(sourcePage + source);
    if (targetMemory > sourceMemory && targetMemory < sourceMemory + size)
      return 0;  // it would copy its own copies
    std::memmove(targetMemory, sourceMemory, size);
    uint32_t last = 0;
    std::memcpy(&last, targetMemory + size - unit, unit);
    const int unused = 32 - 8 * unit;
    core.x[value] = extendsSign ? static_cast<int32_t>(last << unused) >> unused : last;
  } else if (unit == 1) {
    std::memset(targetMemory, static_cast<uint8_t>(core.x[value]), size);
  } else {
    for (size_t done = 0; done < size; done += unit) std::memcpy(targetMemory + done, &core.x[value], unit);
  }
  for (int number = 1; number < 32; ++number) core.x[number] += steps[number] * static_cast<uint32_t>(rounds);
  return rounds * length;
}

}  // namespace pexim
