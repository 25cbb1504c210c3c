#include "bus/metadata.h"

#include <algorithm>

#include "foundations/text.h"

namespace tq::MetaData {

void Store::read(Read what, const Piece& piece, uint8_t* tags) const {
  static constexpr uint8_t masks[] = {kTag, 0xFF, 0xFF & ~kFlag};
  const uint8_t* const from = bytes + (piece.address - base) / kGranule;
  const uint64_t count = piece.granules();
  for (uint64_t i = 0; i < count; ++i) tags[piece.firstTag() + i] = from[i] & masks[static_cast<int>(what)];
  if (trace) trace->read.fire(piece.address, piece.offset, piece.bytes, {from, count});
}

void Store::write(Write what, const Piece& piece, const uint8_t* tags) {
  struct Rule {
    uint8_t taken, set;
  };
  static constexpr Rule rules[] = {{kTag, 0}, {kTag, kFlag}, {kTag, kFlag}, {0xFF, 0}};
  const Rule rule = rules[static_cast<int>(what)];
  uint8_t* const to = bytes + (piece.address - base) / kGranule;
  const std::span given(tags + piece.firstTag(), piece.granules());
  const bool isFlagged = std::ranges::any_of(given, [](uint8_t tag) { return tag & kFlag; });
  if (what == Write::FlaggedTags && !isFlagged) return;
  for (uint64_t i = 0; i < given.size(); ++i) {
    to[i] = (to[i] & ~rule.taken) | (given[i] & rule.taken) | rule.set;
  }
  if (trace) trace->write.fire(piece.address, piece.offset, piece.bytes, {to, given.size()});
}

View View::through(Range window, uint64_t there) const {
  if (!isValid()) return *this;
  const Range seen = range & window;
  return {seen.empty() ? bytes : of(seen.first), seen.movedBy(there - window.first), flags};
}

View View::at(Range other) const { return isValid() ? View{of(other.first), other, flags} : *this; }

Block::Block(uint64_t size, uint64_t base, uint8_t fill)
    : range(Range::ofSize(base, size)), bytes(range.size() / kGranule, fill) {}

Action Checker::check(const View& tags, const Piece& piece) {
  if (!(tags.flags & 1)) return Action::DoDownstreamBusAccess;
  const uint8_t* const kept = tags.of(piece.address);
  for (uint64_t i = 0; i < piece.granules(); ++i) {
    if ((kept[i] & kTag) == expected[piece.firstTag() + i]) continue;
    result = CheckResult::Failure;
    const uint64_t skipped = i == 0 ? 0 : granuleOf(piece.address) + i * kGranule - piece.address;
    if (beatResults) beatResults[piece.offset + skipped] = static_cast<uint8_t>(Tx_Result::SLVERR);
    return Action::AbortDataAccess;
  }
  if (result == CheckResult::Unused) result = CheckResult::Success;
  return Action::DoDataAccess;
}

uint32_t Access::answer(std::array<uint8_t, 64>& kept) {
  if (kind > 2) return status = 2;
  if (kind == 2) {
    kept = block;
  } else {
    block = kept;
  }
  return status = 1;
}

std::ostream& operator<<(std::ostream& out, Action action) {
  static constexpr const char* names[] = {"DO_DATA_ACCESS", "DO_DOWNSTREAM_BUS_ACCESS", "ABORT_DATA_ACCESS"};
  return out << kt::nameIn(names, action, "");
}

std::ostream& operator<<(std::ostream& out, CheckResult result) {
  static constexpr const char* names[] = {"UNUSED", "SUCCESS", "FAILURE"};
  return out << kt::nameIn(names, result, "ERROR");
}

std::string toText(uint8_t metadata) {
  return kt::formatText("%x-%c", metadata & kTag, metadata & kFlag ? 'D' : 'C');
}

std::string toText(Range range, const uint8_t* data, const uint8_t* metadata) {
  std::string text =
      kt::formatText("begin address: 0x%016llx\n(data:0x", static_cast<unsigned long long>(range.first));
  if (!data) text += "null";
  for (uint64_t i = 0; data && i < range.size(); ++i) text += kt::formatText(" %02x", data[i]);
  if (metadata) text += ",\nmetadata:0x";
  for (uint64_t i = 0; metadata && i < range.size(); ++i) {
    text += " " + toText(metadata[(range.first % kGranule + i) / kGranule]);
  }
  return text + ")";
}

}  // namespace tq::MetaData
