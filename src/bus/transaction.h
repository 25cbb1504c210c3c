// What travels on the bus: the attributes of an access, the record of its data, and its result.
#pragma once

#include <array>
#include <compare>
#include <concepts>
#include <cstdint>
#include <cstring>

#include "bus/range.h"

namespace tq {

/// The two kinds of access. What serves both is written once, as a template over them.
struct AccessRead {
  static constexpr bool isRead = true;
  using Byte = const uint8_t;  // what a host pointer for this access points to
};
struct AccessWrite {
  static constexpr bool isRead = false;
  using Byte = uint8_t;
};

enum class Tx_Result : uint32_t {
  None = 0,
  OK = 1,
  SLVERR = 2,
  WONT_PREFETCH = 5,  // not served as a data access
  DECERR = 6,         // nobody lives at the address
  EXABORT = 7,        // the exclusive access failed
  RESET_OCCURRED = 10,
};

struct TransactionAttributes {
  // Bits of the attribute word. The lowest eight are the inner and the outer memory attributes, the next two
  // the shareability.
  static constexpr uint32_t kPrivileged = 1u << 10;
  static constexpr uint32_t kNonSecure = 1u << 11;
  static constexpr uint32_t kInstructionFetch = 1u << 12;
  static constexpr uint32_t kExclusive = 1u << 17;
  static constexpr uint32_t kDebug = 1u << 18;
  // Bits of the user flags.
  static constexpr uint32_t kTargetSecure = 1u << 1;  // the label that the attribution labeller writes

  uint32_t attributes = 0;
  uint32_t masterId = 0xFFFFFFFF;
  uint32_t userFlags = 0;
  uint32_t requestFlags = 0;
  uint64_t extendedId = 0;

  constexpr bool has(uint32_t bit) const { return (attributes & bit) != 0; }
  constexpr void set(uint32_t bit, bool on) { attributes = on ? attributes | bit : attributes & ~bit; }
  constexpr bool isPrivileged() const { return has(kPrivileged); }
  constexpr bool isNonSecure() const { return has(kNonSecure); }
  constexpr bool isExclusive() const { return has(kExclusive); }
  constexpr bool isDebug() const { return has(kDebug); }

  constexpr auto operator<=>(const TransactionAttributes&) const = default;

  static const TransactionAttributes kNone;
};
inline constexpr TransactionAttributes TransactionAttributes::kNone;

/// The data of one access and what its target answers beside them. It travels unchanged from hop to hop.
struct DataTransferRecord {
  uint8_t* data = nullptr;         // beats * beatSize() bytes, read into or written from
  uint32_t beats = 1;              // 0 moves no data and only asks for the way
  int32_t widthCode = -1;          // log2 of the bytes in a beat, 0 to 4; -1 moves no data
  uint8_t* beatResults = nullptr;  // when given, one result for each beat
  uint32_t beatsDone = 0;
  const TransactionAttributes* attributes = &TransactionAttributes::kNone;  // as the target sees them

  // Direct access: a master that asks for it may be given a host pointer to the bytes of `directWindow`, in
  // the target's addresses. Whoever must see every access takes the question out.
  bool directRequested = false;
  Range directWindow;
  const uint8_t* directReadPtr = nullptr;
  uint8_t* directWritePtr = nullptr;

  uint32_t beatSize() const { return widthCode < 0 ? 0 : 1u << widthCode; }
  uint64_t bytes() const { return uint64_t{beats} * beatSize(); }

  void refuseDirectAccess() {
    directRequested = false;
    directWindow = {};
    directReadPtr = nullptr;
    directWritePtr = nullptr;
  }
  /// Every beat ended the same way.
  Tx_Result finish(Tx_Result result) {
    beatsDone = beats;
    if (beatResults) std::memset(beatResults, static_cast<int>(result), beats);
    return result;
  }
};

/// An access as a device sees it. It travels in registers.
template <class Access>
struct Transaction {
  uint64_t address = 0;
  DataTransferRecord* record = nullptr;

  const TransactionAttributes& attributes() const { return *record->attributes; }
  uint32_t size() const { return record->beatSize(); }
  bool isAligned() const { return size() == 0 || address % size() == 0; }
  bool isPrivileged() const { return attributes().isPrivileged(); }
  bool isNonSecure() const { return attributes().isNonSecure(); }
  bool isDebug() const { return attributes().isDebug(); }

  /// Answers a read from a register of 32 or 64 bits; a narrower read gets the bytes at its own lanes.
  Tx_Result setReturnData32(uint32_t value) const requires Access::isRead { return answer(value); }
  Tx_Result setReturnData64(uint64_t value) const requires Access::isRead { return answer(value); }
  /// The value written, as wide as the access and at most 64 bits.
  uint64_t writtenData() const requires(!Access::isRead) {
    uint64_t value = 0;
    std::memcpy(&value, record->data, std::min<size_t>(size(), sizeof value));
    return value;
  }

 private:
  template <std::unsigned_integral T>
  Tx_Result answer(T value) const {
    if (size() == sizeof(T)) {
      std::memcpy(record->data, &value, sizeof(T));
    } else if (size() > 0) {
      std::array<uint8_t, 2 * sizeof(T) + 16> lanes{};  // what lies beyond the register reads as zero
      std::memcpy(lanes.data(), &value, sizeof(T));
      std::memcpy(record->data, lanes.data() + address % sizeof(T), size());
    }
    return Tx_Result::OK;
  }
};
using ReadTransaction = Transaction<AccessRead>;
using WriteTransaction = Transaction<AccessWrite>;

}  // namespace tq
