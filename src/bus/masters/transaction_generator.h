// How a component reads and writes over its bus: a generator holds the attributes of its accesses, and finds
// the route to their target in what its master has learned.
#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>

#include "bus/masters/bus_master.h"

namespace tq {

/// The host memory behind a range of bus addresses. It is valid until the master's observers are told about a
/// change there.
struct DirectAccess {
  Range window;
  uint8_t* host = nullptr;  // of the window's first byte
  bool mayRead = false;
  bool mayWrite = false;
  uint64_t readLatency = 0;  // what an access over the bus would take, in ticks per byte
  uint64_t writeLatency = 0;
};

/// What all generators of a master can do.
class TransactionGeneratorBase {
 public:
  explicit TransactionGeneratorBase(BusMaster& master) : master_(master) {}
  TransactionGeneratorBase(const TransactionGeneratorBase&) = delete;
  TransactionGeneratorBase& operator=(const TransactionGeneratorBase&) = delete;
  ~TransactionGeneratorBase() { forgetObservers(); }

  /// The observer is told about every change of the bus map while the generator exists.
  void registerObserver(BusMasterObserver& observer);

 protected:
  void forgetObservers();

  BusMaster& master_;

 private:
  std::vector<BusMasterObserver*> observers_;
};

class TransactionGenerator : public TransactionGeneratorBase {
 public:
  using TransactionGeneratorBase::TransactionGeneratorBase;

  const TransactionAttributes& attributes() const { return attributes_; }
  void setAttributes(const TransactionAttributes& attributes);
  void setPrivileged(bool on) { setAttribute(TransactionAttributes::kPrivileged, on); }
  void setInstructionFetch(bool on) { setAttribute(TransactionAttributes::kInstructionFetch, on); }
  void setNonSecure(bool on) { setAttribute(TransactionAttributes::kNonSecure, on); }
  void setExclusive(bool on) { setAttribute(TransactionAttributes::kExclusive, on); }
  void setAttributeBit20(bool on) { setAttribute(TransactionAttributes::kLocked, on); }
  void setAttributeBit26(bool on) { setAttribute(TransactionAttributes::kSecurityHigh, on); }
  void setMasterId(uint32_t id);
  void setUserFlags(uint32_t flags);
  uint32_t getUserFlags() const { return attributes_.userFlags; }
  /// Replaces the observers that the generator had; null for none.
  void setBusMasterObserver(BusMasterObserver* observer);

  // Single accesses of 8 to 64 bits. They return true if they succeed; `lastResult` tells why one failed.
  template <std::unsigned_integral T>
  bool read(uint64_t address, T& value, bool debug = false) {
    if (routes_[debug]) {
      if (const uint8_t* host = routes_[debug]->read.direct(address, sizeof(T))) {
        std::memcpy(&value, host, sizeof(T));
        return true;
      }
    }
    return readBurst(address, &value, std::countr_zero(sizeof(T)), 1, debug);
  }
  template <std::unsigned_integral T>
  bool write(uint64_t address, T value, bool debug = false) {
    if (routes_[debug]) {
      if (uint8_t* host = routes_[debug]->write.direct(address, sizeof(T))) {
        std::memcpy(host, &value, sizeof(T));
        return true;
      }
    }
    return writeBurst(address, &value, std::countr_zero(sizeof(T)), 1, debug);
  }
  bool read8(uint64_t address, uint8_t& value, bool debug = false) { return read(address, value, debug); }
  bool read16(uint64_t address, uint16_t& value, bool debug = false) { return read(address, value, debug); }
  bool read32(uint64_t address, uint32_t& value, bool debug = false) { return read(address, value, debug); }
  bool read64(uint64_t address, uint64_t& value, bool debug = false) { return read(address, value, debug); }
  bool write8(uint64_t address, uint8_t value, bool debug = false) { return write(address, value, debug); }
  bool write16(uint64_t address, uint16_t value, bool debug = false) { return write(address, value, debug); }
  bool write32(uint64_t address, uint32_t value, bool debug = false) { return write(address, value, debug); }
  bool write64(uint64_t address, uint64_t value, bool debug = false) { return write(address, value, debug); }

  /// Transfers `beats` times 2^widthCode bytes; `beatResults`, if given, gets a result for each beat.
  bool readBurst(uint64_t address, void* data, int widthCode, uint32_t beats, bool debug = false,
                 uint8_t* beatResults = nullptr);
  bool writeBurst(uint64_t address, const void* data, int widthCode, uint32_t beats, bool debug = false,
                  uint8_t* beatResults = nullptr);

  // The same for one beat, with the tags of its granules; see metadata.h. `data` may be null.
  bool readWithMetadata(uint64_t address, void* data, int widthCode, uint8_t* metadata,
                        uint8_t* beatResults = nullptr);
  bool writeWithMetadata(uint64_t address, const void* data, int widthCode, uint8_t* metadata,
                         uint8_t* beatResults = nullptr);

  Tx_Result lastResult() const { return lastResult_; }
  void reportPotentialDeadlock(bool masterReset, bool interconnectReset, bool slaveReset) {
    master_.reportPotentialDeadlock(masterReset, interconnectReset, slaveReset);
  }
  /// Whether the last access over the bus found memory that the next ones can reach directly. Direct accesses
  /// don't update this, to stay fast.
  bool lastAccessCacheable() const { return lastHost_ != nullptr; }
  /// The time that accesses took downstream since `setLatency(0)`, in scheduler ticks.
  uint64_t getLatency() const { return extras_.latency; }
  void setLatency(uint64_t ticks) { extras_.latency = ticks; }

  /// Asks the target for its host memory, for reading or for writing. If both use the same memory, `access`
  /// allows both. Returns false if the target doesn't share it. What else an operation or a payload asks for
  /// goes into `extras`.
  bool requestDirectAccess(bool forReading, uint64_t address, DirectAccess& access, AccessExtras extras = {});

 private:
  template <class Access>
  bool access(RouteTable<Access>& routes, uint64_t address, void* data, int widthCode, uint32_t beats,
              uint8_t* beatResults);
  void setAttribute(uint32_t bit, bool on);
  RouteTables& routes(bool debug);

  TransactionAttributes attributes_;
  RouteTables* routes_[2] = {nullptr, nullptr};  // for ordinary and for debug accesses; null until first used
  Tx_Result lastResult_ = Tx_Result::None;
  const uint8_t* lastHost_ = nullptr;
  AccessExtras extras_;
};

/// Issues accesses whose attributes differ from one to the next.
class RandomContextTransactionGenerator : public TransactionGeneratorBase {
 public:
  using TransactionGeneratorBase::TransactionGeneratorBase;

  Tx_Result read(const TransactionAttributes& attributes, uint64_t address, DataTransferRecord& record) {
    return master_.access<AccessRead>(attributes, address, record);
  }
  Tx_Result write(const TransactionAttributes& attributes, uint64_t address, DataTransferRecord& record) {
    return master_.access<AccessWrite>(attributes, address, record);
  }
  /// Changes memory at its target in one request. Returns false if the target doesn't support this.
  bool atomic(const TransactionAttributes& attributes, uint64_t address, far_atomic::Operation& operation) {
    return master_.atomic(attributes, address, operation);
  }
};

}  // namespace tq
