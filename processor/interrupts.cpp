#include "interrupts.h"

namespace pexim {
namespace {

constexpr uint32_t compareLow = 0x4000, compareHigh = 0x4004, timeLow = 0xbff8, timeHigh = 0xbffc;

constexpr uint32_t pendingBits = 0x1000, enableBits = 0x2000, thresholdRegister = 0x200000,
                   claimRegister = 0x200004;
constexpr uint32_t highestPriority = 7;

uint64_t withLow(uint64_t whole, uint32_t low) { return (whole & ~uint64_t{0xffffffff}) | low; }
uint64_t withHigh(uint64_t whole, uint32_t high) { return (whole & 0xffffffff) | uint64_t{high} << 32; }

/// The 32 bits that a register at `offset` from the start of a bit field shows.
template <size_t n>
uint32_t wordOf(const std::bitset<n>& field, uint32_t offset) {
  uint32_t word = 0;
  for (uint32_t bit = 0, source = offset * 8; bit < 32 && source < n; ++bit, ++source)
    word |= uint32_t{field[source]} << bit;
  return word;
}

}  // namespace

uint32_t LocalInterruptor::read(uint32_t offset, uint64_t time) const {
  switch (offset) {
    case 0:
      return software;
    case compareLow:
      return compare;
    case compareHigh:
      return compare >> 32;
    case timeLow:
      return time;
    case timeHigh:
      return time >> 32;
    default:
      return 0;
  }
}

void LocalInterruptor::write(uint32_t offset, uint32_t value, uint64_t& time) {
  switch (offset) {
    case 0:
      software = value & 1;
      break;
    case compareLow:
      compare = withLow(compare, value);
      break;
    case compareHigh:
      compare = withHigh(compare, value);
      break;
    case timeLow:
      time = withLow(time, value);
      break;
    case timeHigh:
      time = withHigh(time, value);
      break;
  }
}

void InterruptController::reset() {
  const Sources lineStates = asserted;
  *this = {};
  asserted = pending = lineStates;
}

void InterruptController::setLine(int line, bool state) {
  const int source = line + 1;
  asserted[source] = state;
  if (state && !claimed[source]) pending[source] = true;  // and it stays so until the claim
  chooseBest();
}

uint32_t InterruptController::peek(uint32_t offset) const {
  if (offset <= lines * 4) return priority[offset / 4];
  if (offset >= pendingBits && offset < pendingBits + 0x80) return wordOf(pending, offset - pendingBits);
  if (offset >= enableBits && offset < enableBits + 0x80) return wordOf(enabled, offset - enableBits);
  if (offset == thresholdRegister) return threshold;
  if (offset == claimRegister) return best;
  return 0;
}

uint32_t InterruptController::read(uint32_t offset) {
  const uint32_t value = peek(offset);
  if (offset == claimRegister && value) {
    claimed[value] = true;
    pending[value] = false;
    chooseBest();
  }
  return value;
}

void InterruptController::write(uint32_t offset, uint32_t value) {
  if (offset >= 4 && offset <= lines * 4) {
    priority[offset / 4] = value & highestPriority;
  } else if (offset >= enableBits && offset < enableBits + 0x80) {
    for (uint32_t bit = 0, source = (offset - enableBits) * 8; bit < 32 && source <= lines; ++bit, ++source)
      enabled[source] = source != 0 && (value >> bit & 1);
  } else if (offset == thresholdRegister) {
    threshold = value & highestPriority;
  } else if (offset == claimRegister && value <= lines && claimed[value]) {
    claimed[value] = false;
    pending[value] = asserted[value];
  }
  chooseBest();
}

void InterruptController::chooseBest() {
  best = 0;
  const Sources candidates = pending & enabled;
  if (candidates.none()) return;
  for (int source = 1; source <= lines; ++source)
    if (candidates[source] && priority[source] > priority[best]) best = source;
}

}  // namespace pexim
