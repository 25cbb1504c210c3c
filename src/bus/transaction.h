// An access on the bus: its attributes, the record of its data, and its result.
#pragma once

#include <array>
#include <compare>
#include <concepts>
#include <cstdint>
#include <cstring>

#include "bus/range.h"

namespace far_atomic {
struct Operation;
}

namespace tq {

/// The two kinds of access. Code that serves both is a template with one of these as its parameter.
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
  DECERR = 6,         // nothing is at the address
  EXABORT = 7,        // the exclusive access failed
  RESET_OCCURRED = 10,
};

/// What an access means to caches. Ordinary reads and writes are Default.
enum class Operation : uint32_t {
  ReadNoSnoop = 0,
  ReadOnce = 1,
  ReadClean = 2,
  ReadShared = 3,
  ReadNotSharedDirty = 4,
  ReadUnique = 5,
  CleanShared = 6,
  CleanInvalid = 7,
  MakeInvalid = 8,
  CleanUnique = 9,
  MakeUnique = 10,
  WriteNoSnoop = 11,
  PseudoWriteOnce = 12,
  WriteUnique = 13,
  WriteLineUnique = 14,
  WriteBack = 15,
  WriteClean = 16,
  Evict = 17,
  Default = 18,
  MemoryBarrier = 19,
  SynchronisationBarrier = 20,
  NoOperation = 21,
  DebugRead = 22,
  DebugWrite = 23,
};

struct TransactionAttributes {
  // Bits of the attribute word. The lowest eight are the inner and the outer memory attributes, the next two
  // the shareability.
  static constexpr uint32_t kPrivileged = 1u << 10;
  static constexpr uint32_t kNonSecure = 1u << 11;
  static constexpr uint32_t kInstructionFetch = 1u << 12;
  static constexpr uint32_t kExclusive = 1u << 17;
  static constexpr uint32_t kDebug = 1u << 18;
  static constexpr uint32_t kLocked = 1u << 20;
  static constexpr uint32_t kTranslated = 1u << 21;    // a device has translated the address
  static constexpr uint32_t kNonStallable = 1u << 24;  // the access must not wait for a translation
  static constexpr uint32_t kSecurityHigh = 1u << 26;  // with kNonSecure, one of four security states
  // Bits of the user flags.
  static constexpr uint32_t kTargetSecure = 1u << 1;  // the label that the attribution labeller writes
  // The class of a request, in the lowest bits of the request flags. Ordinary accesses are of class 0.
  static constexpr uint32_t kClassMask = 0xF;
  static constexpr uint32_t kPayloadClass = 2;              // the payload says what to do
  static constexpr uint32_t kNotRoutedByAddress = 1u << 4;  // in the request flags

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
  constexpr uint32_t shareability() const { return attributes >> 8 & 3; }
  constexpr uint32_t requestClass() const { return requestFlags & kClassMask; }

  constexpr auto operator<=>(const TransactionAttributes&) const = default;

  static const TransactionAttributes kNone;
};
inline constexpr TransactionAttributes TransactionAttributes::kNone;

/// Something that a request carries to its target in addition to data. Both sides must know its type.
struct UserPayloadBase {
  static constexpr uint32_t kFarAtomic = 2;  // `payload` is a far_atomic::Operation

  UserPayloadBase(uint32_t type, uint64_t value, void* payload)
      : value(value), payload(payload), type(type) {}
  virtual ~UserPayloadBase() = default;

  uint64_t value;  // given by the sender; 64 in the simulator's own payloads
  void* payload;
  uint32_t type;
};

/// Details that few accesses have. If they make an access special, it always looks for its own route and ends
/// at a special end point, so that ordinary accesses needn't check for them.
struct AccessExtras {
  Operation operation = Operation::Default;
  uint32_t operationArg1 = 0;  // for masters and slaves that know what they mean
  uint32_t operationArg2 = 0;
  uint8_t operationFlag = 0;
  UserPayloadBase* userPayload = nullptr;
  uint8_t* metadata = nullptr;  // tags to write or read, for targets that keep tags
  uint64_t metadataAux = 0;
  /// Moves no data and asks only for host memory, which may be less than a page or have a latency.
  bool asksForHostMemory = false;
  uint64_t wantedBytes = 0;  // of contiguous host memory, if a page isn't enough
  uint64_t offeredBytes = 0;
  /// Asks for host memory that is only read: the next write to the page is then reported as a change of the
  /// bus map. The target sets this if other masters already have the page on these terms.
  bool readOnlyDirect = false;
  uint64_t directLatency = 0;  // of the host memory, in ticks per byte
  uint64_t latency = 0;        // the time taken downstream, in ticks: each component adds its own

  bool isProbe = false;  // see bus_node.h

  bool isSpecial() const { return operation != Operation::Default || userPayload || asksForHostMemory; }
};

/// The data of an access, and what else its target returns. All hops pass on the same record.
struct DataTransferRecord {
  uint8_t* data = nullptr;         // beats * beatSize() bytes, read into or written from
  uint32_t beats = 1;              // 0 moves no data and only looks for the route
  int32_t widthCode = -1;          // log2 of the bytes in a beat, 0 to 4; -1 moves no data
  uint8_t* beatResults = nullptr;  // optional: one result for each beat
  uint32_t beatsDone = 0;
  const TransactionAttributes* attributes = &TransactionAttributes::kNone;  // as the target sees them

  // Direct access: a master that requests it may get a host pointer to the bytes of `directWindow`, a range
  // of the target's addresses. Components that must see every access call refuseDirectAccess().
  bool directRequested = false;
  Range directWindow;
  const uint8_t* directReadPtr = nullptr;
  uint8_t* directWritePtr = nullptr;

  AccessExtras* extras = nullptr;  // null for most accesses

  uint32_t beatSize() const { return widthCode < 0 ? 0 : 1u << widthCode; }
  uint64_t bytes() const { return uint64_t{beats} * beatSize(); }
  /// True for nearly all accesses: a single beat, without a separate result for it.
  bool isSingleBeat() const { return beats == 1 && !beatResults; }

  bool isSpecial() const { return extras && extras->isSpecial(); }
  bool isProbe() const { return extras && extras->isProbe; }
  /// The atomic operation that the access performs at its target, or null. Such an access is sent as a read,
  /// though it also writes.
  far_atomic::Operation* atomic() const {
    const UserPayloadBase* payload = extras ? extras->userPayload : nullptr;
    const bool isAtomic = payload && payload->type == UserPayloadBase::kFarAtomic;
    return isAtomic ? static_cast<far_atomic::Operation*>(payload->payload) : nullptr;
  }

  void refuseDirectAccess() {
    directRequested = false;
    forgetHostMemory();
  }
  /// Call this before you use a record again: it may contain an earlier answer.
  void forgetHostMemory() {
    directWindow = {};
    directReadPtr = nullptr;
    directWritePtr = nullptr;
  }
  /// Gives every beat the same result, and returns it.
  Tx_Result finish(Tx_Result result) {
    beatsDone = beats;
    if (beatResults) std::memset(beatResults, static_cast<int>(result), beats);
    return result;
  }
};

/// An access as a device sees it. It is small enough to be passed in registers.
template <class Access>
struct Transaction {
  uint64_t address = 0;
  DataTransferRecord* record = nullptr;

  const TransactionAttributes& attributes() const { return *record->attributes; }
  uint32_t size() const { return record->beatSize(); }
  bool isPrivileged() const { return attributes().isPrivileged(); }
  bool isNonSecure() const { return attributes().isNonSecure(); }
  bool isDebug() const { return attributes().isDebug(); }

  /// Return the value of a 32-bit or 64-bit register. A narrower read gets only the bytes that it addresses.
  Tx_Result setReturnData32(uint32_t value) const requires Access::isRead { return answer(value); }
  Tx_Result setReturnData64(uint64_t value) const requires Access::isRead { return answer(value); }
  /// The written value, as wide as the access but at most 64 bits.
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
      std::array<uint8_t, 2 * sizeof(T) + 16> lanes{};  // bytes beyond the register read as zero
      std::memcpy(lanes.data(), &value, sizeof(T));
      std::memcpy(record->data, lanes.data() + address % sizeof(T), size());
    }
    return Tx_Result::OK;
  }
};
using ReadTransaction = Transaction<AccessRead>;
using WriteTransaction = Transaction<AccessWrite>;

}  // namespace tq
