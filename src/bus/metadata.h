// Tags for memory: four bits for every 16 bytes, which a target can compare with the tags that an access
// brings. No component of the platform keeps tags; this is for components that do.
#pragma once

#include <array>
#include <cstdint>
#include <ostream>
#include <span>
#include <string>
#include <vector>

#include "bus/range.h"
#include "bus/transaction.h"
#include "trace/event_source.h"

namespace tq::MetaData {

// Each granule of 16 bytes has one byte: its tag, a flag, and three bits that tags don't affect.
constexpr uint64_t kGranule = 16;
constexpr uint8_t kTag = 0x0F;
constexpr uint8_t kFlag = 0x10;

constexpr uint64_t granuleOf(uint64_t address) { return address & ~(kGranule - 1); }
/// How many granules the bytes touch.
constexpr uint64_t granuleCount(uint64_t address, uint64_t bytes) {
  return bytes == 0 ? 0 : (bytes + address % kGranule - 1) / kGranule + 1;
}

/// Reports when a store is read or written.
struct Trace {
  using Bytes = std::span<const uint8_t>;
  kt::EventSource<uint64_t, uint64_t, uint64_t, Bytes> read{
      "READ_METADATA",
      "Read metadata from end-point storage",
      {{"ADDRESS", "Address to read"},
       {"READ_OFFSET_IN_ADDRESS", "Offset in master's storage"},
       {"ACCESS_SIZE_IN_BYTES", "Size in Bytes"},
       {"METADATA", "Metadata content", 256}}};
  kt::EventSource<uint64_t, uint64_t, uint64_t, Bytes> write{
      "WRITE_METADATA",
      "Write metadata to end-point storage",
      {{"ADDRESS", "Address to write"},
       {"WRITE_OFFSET_IN_ADDRESS", "Offset in master's storage"},
       {"ACCESS_SIZE_IN_BYTES", "Size in Bytes"},
       {"METADATA", "Metadata content", 256}}};
};

/// A part of a transaction, which may be served in several pieces. The transaction's list of tags starts with
/// its first granule.
struct Piece {
  uint64_t address;
  uint64_t offset;  // from the start of the transaction
  uint64_t bytes;

  uint64_t granules() const { return granuleCount(address, bytes); }
  /// The index of the piece's first tag in that list.
  uint64_t firstTag() const { return (address - granuleOf(address - offset)) / kGranule; }
};

/// What to read, and what to write. Writing `FlaggedTags` does nothing unless one of them has its flag set.
enum class Read { Tags, Bytes, BytesWithoutFlag };
enum class Write { Tags, TagsAndFlag, FlaggedTags, Bytes };

/// The tags of a target.
struct Store {
  uint64_t base;   // the address of the first granule
  uint8_t* bytes;  // one for each granule
  Trace* trace = nullptr;

  void read(Read what, const Piece& piece, uint8_t* tags) const;
  void write(Write what, const Piece& piece, const uint8_t* tags);
};

/// The tags of a range of addresses. The view doesn't own them.
struct View {
  uint8_t* bytes = nullptr;
  Range range;
  uint64_t flags = 3;  // bit 0: there are tags

  bool isValid() const { return bytes && !range.empty() && flags != 0; }
  uint8_t* of(uint64_t address) const { return bytes + (address - granuleOf(range.first)) / kGranule; }
  /// The part of the view inside a window of addresses, moved so that the window starts at `there`.
  View through(Range window, uint64_t there) const;
  View at(Range other) const;
};

/// The tags of a range of addresses, with the memory for them.
struct Block {
  Block(uint64_t size, uint64_t base, uint8_t fill);
  operator View() { return {bytes.data(), range}; }

  Range range;
  std::vector<uint8_t> bytes;
};

enum class Action : uint8_t { DoDataAccess = 0, DoDownstreamBusAccess = 1, AbortDataAccess = 2 };
enum class CheckResult : uint32_t { Unused = 0, Success = 1, Failure = 2 };
std::ostream& operator<<(std::ostream& out, Action action);
std::ostream& operator<<(std::ostream& out, CheckResult result);

/// Compares the tags of a transaction with those of its target, piece by piece.
struct Checker {
  const uint8_t* expected;                   // the transaction's tags
  uint8_t* beatResults = nullptr;            // optional: one for each byte of the transaction
  CheckResult result = CheckResult::Unused;  // of all pieces: one failure is enough

  /// If the view has no tags, a component downstream must check the piece.
  Action check(const View& tags, const Piece& piece);
};

/// A request to read or write the 64 bytes that an end point keeps for itself.
struct Access {
  uint8_t kind;  // 0 and 1 read, 2 writes
  uint32_t status = 0;
  std::array<uint8_t, 64> block{};

  /// Serves the request from `kept`. Returns 1, or 2 if there is no such kind.
  uint32_t answer(std::array<uint8_t, 64>& kept);
};

/// Such as "3-D" with the flag, and "3-C" without it.
std::string toText(uint8_t metadata);
/// The bytes of a range, and a tag for each of them. Both pointers may be null.
std::string toText(Range range, const uint8_t* data, const uint8_t* metadata);

}  // namespace tq::MetaData
