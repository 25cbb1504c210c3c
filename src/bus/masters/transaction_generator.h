// How a component reads and writes over its bus: a generator keeps the attributes of its accesses and finds
// the way of each one in what its master has learned.
#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>

#include "bus/masters/bus_master.h"

namespace tq {

/// Host memory that stands for a range of bus addresses, until the observer of the master is told otherwise.
struct DirectAccess {
  Range window;
  uint8_t* host = nullptr;  // of the window's first byte; to be written only when asked for writing
};

class TransactionGenerator {
 public:
  explicit TransactionGenerator(BusMaster& master) : master_(master) {}

  const TransactionAttributes& attributes() const { return attributes_; }
  void setAttributes(const TransactionAttributes& attributes);
  void setPrivileged(bool on) { setAttribute(TransactionAttributes::kPrivileged, on); }
  void setInstructionFetch(bool on) { setAttribute(TransactionAttributes::kInstructionFetch, on); }
  void setNonSecure(bool on) { setAttribute(TransactionAttributes::kNonSecure, on); }
  void setExclusive(bool on) { setAttribute(TransactionAttributes::kExclusive, on); }
  void setMasterId(uint32_t id);
  void setBusMasterObserver(BusMasterObserver* observer) { master_.setObserver(observer); }

  // Single accesses of 8 to 64 bits. True is success; `lastResult` tells why one failed.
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

  /// `beats` times 2^widthCode bytes; with `beatResults`, a result for each beat.
  bool readBurst(uint64_t address, void* data, int widthCode, uint32_t beats, bool debug = false,
                 uint8_t* beatResults = nullptr);
  bool writeBurst(uint64_t address, const void* data, int widthCode, uint32_t beats, bool debug = false,
                  uint8_t* beatResults = nullptr);

  Tx_Result lastResult() const { return lastResult_; }

  /// Asks the target for its host memory. False when it keeps it to itself.
  bool requestDirectAccess(bool forReading, uint64_t address, DirectAccess& access);

 private:
  template <class Access>
  bool access(uint64_t address, uint8_t* data, int widthCode, uint32_t beats, bool debug,
              uint8_t* beatResults);
  void setAttribute(uint32_t bit, bool on);
  RouteTables& routes(bool debug);

  BusMaster& master_;
  TransactionAttributes attributes_;
  RouteTables* routes_[2] = {nullptr, nullptr};  // for ordinary and for debug accesses; null until first used
  Tx_Result lastResult_ = Tx_Result::None;
};

/// Issues accesses whose attributes differ from one to the next.
class RandomContextTransactionGenerator {
 public:
  explicit RandomContextTransactionGenerator(BusMaster& master) : master_(master) {}

  Tx_Result read(const TransactionAttributes& attributes, uint64_t address, DataTransferRecord& record) {
    return master_.routes(attributes).read.access(address, record);
  }
  Tx_Result write(const TransactionAttributes& attributes, uint64_t address, DataTransferRecord& record) {
    return master_.routes(attributes).write.access(address, record);
  }

 private:
  BusMaster& master_;
};

}  // namespace tq
