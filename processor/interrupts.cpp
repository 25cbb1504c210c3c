#include "interrupts.h"

namespace pexim {
namespace {

constexpr uint32_t kCompareLow = 0x4000, kCompareHigh = 0x4004, kTimeLow = 0xbff8, kTimeHigh = 0xbffc;

constexpr uint32_t kPendingBits = 0x1000, kEnableBits = 0x2000, kThresholdRegister = 0x200000,
                   kClaimRegister = 0x200004;

uint64_t withLow(uint64_t whole, uint32_t low) { return (whole & ~uint64_t{0xffffffff}) | low; }
uint64_t withHigh(uint64_t whole, uint32_t high) { return (whole & 0xffffffff) | uint64_t{high} << 32; }

/// The 32 bits of a bit field that the register at `offset` from its start shows.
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
    case kCompareLow:
      return compare;
    case kCompareHigh:
      return compare >> 32;
    case kTimeLow:
      return time;
    case kTimeHigh:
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
    case kCompareLow:
      compare = withLow(compare, value);
      break;
    case kCompareHigh:
      compare = withHigh(compare, value);
      break;
    case kTimeLow:
      time = withLow(time, value);
      break;
    case kTimeHigh:
      time = withHigh(time, value);
      break;
  }
}

void InterruptController::reset() {
  const Sources lineStates = asserted_;
  *this = {};
  asserted_ = pending_ = lineStates;
}

void InterruptController::setLine(int line, bool state) {
  const int source = line + 1;
  asserted_[source] = state;
  if (state && !claimed_[source]) pending_[source] = true;
  if (!state && !enabled_[source]) pending_[source] = false;  // an enabled one stays until it is claimed
  chooseBest();
}

InterruptController::Line InterruptController::line(int number) const {
  const int source = number + 1;
  return {priority_[source], enabled_[source], pending_[source], asserted_[source]};
}

void InterruptController::change(int number, const Line& line) {
  const int source = number + 1;
  priority_[source] = line.priority & kHighestPriority;
  enabled_[source] = line.enabled;
  pending_[source] = line.pending;
  chooseBest();
}

uint32_t InterruptController::peek(uint32_t offset) const {
  if (offset <= kLines * 4) return priority_[offset / 4];
  if (offset >= kPendingBits && offset < kPendingBits + 0x80) return wordOf(pending_, offset - kPendingBits);
  if (offset >= kEnableBits && offset < kEnableBits + 0x80) return wordOf(enabled_, offset - kEnableBits);
  if (offset == kThresholdRegister) return threshold_;
  if (offset == kClaimRegister) return best_;
  return 0;
}

uint32_t InterruptController::read(uint32_t offset) {
  const uint32_t value = peek(offset);
  if (offset == kClaimRegister && value) {
    claimed_[value] = true;
    pending_[value] = false;
    chooseBest();
  }
  return value;
}

void InterruptController::write(uint32_t offset, uint32_t value) {
  if (offset >= 4 && offset <= kLines * 4) {
    priority_[offset / 4] = value & kHighestPriority;
  } else if (offset >= kEnableBits && offset < kEnableBits + 0x80) {
    for (uint32_t bit = 0, source = (offset - kEnableBits) * 8; bit < 32 && source <= kLines; ++bit, ++source)
      enabled_[source] = source != 0 && (value >> bit & 1);
  } else if (offset == kThresholdRegister) {
    threshold_ = value & kHighestPriority;
  } else if (offset == kClaimRegister && value <= kLines && claimed_[value]) {
    claimed_[value] = false;
    pending_[value] = asserted_[value];
  }
  chooseBest();
}

void InterruptController::chooseBest() {
  best_ = 0;
  const Sources candidates = pending_ & enabled_;
  if (candidates.none()) return;
  for (int source = 1; source <= kLines; ++source)
    if (candidates[source] && priority_[source] > priority_[best_]) best_ = source;
}

}  // namespace pexim
