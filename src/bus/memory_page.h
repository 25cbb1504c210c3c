// A page of a bus slave, 4 KiB: how accesses to it are served, and the storage behind it.
#pragma once

#include <bitset>
#include <memory>
#include <tuple>
#include <vector>

#include "bus/channel.h"
#include "bus/ports.h"

namespace tq {

class BusSlave;

/// How a slave serves a range of its addresses. Memory from the owner is given by the host address of local
/// address 0, as a number, so that adjacent ranges of the same memory compare equal.
struct SlaveRegion {
  accessMode readMode = accessMode::Device;
  accessMode writeMode = accessMode::Device;
  uintptr_t readStorage = 0;
  uintptr_t writeStorage = 0;
  uint64_t readLatency = 0;  // of that memory, in ticks per byte
  uint64_t writeLatency = 0;
  bool operator==(const SlaveRegion&) const = default;
};

class MemoryPage {
 public:
  MemoryPage(BusSlave& slave, uint64_t base);

  uint64_t base() const { return base_; }
  /// Where a channel to this page ends. Special accesses are rare; see special_access.cpp.
  template <class Access>
  typename Channel<Access>::Handler& endPoint(bool isSpecial) {
    EndPoints<Access>& ends = std::get<EndPoints<Access>>(endPoints_);
    if (isSpecial || this->isSpecial()) return ends.special;
    if (isDevice<Access>()) return ends.device;
    return ends.plain;
  }

  /// Reads the slave's regions again after a change, and takes back host memory from the masters.
  void regionsChanged();
  /// Fills the memory with the slave's pattern, unless it has been written.
  void fill();
  void forgetContents();

  /// Host memory from the address up to `end`, whatever the access mode.
  const uint8_t* readStorage(uint64_t address, uint64_t& end);
  uint8_t* writeStorage(uint64_t address, uint64_t& end);
  /// Call this when a master gets the host memory: its writes don't pass the page.
  void markWritten() {
    isWritten_ = true;
    reportWrite();
  }
  /// False until the memory is used for the first time.
  bool hasStorage() const { return parts_.front().readable || parts_.back().readable; }

 private:
  /// A part of the page whose accesses are all served in the same way.
  struct Part {
    Range range;
    accessMode readMode;
    accessMode writeMode;
    const uint8_t* readable;  // the host address of its first byte; null until needed
    uint8_t* writable;
    uint64_t readLatency;
    uint64_t writeLatency;

    template <class Access>
    accessMode mode() const {
      return Access::isRead ? readMode : writeMode;
    }
    template <class Access>
    uint64_t latency() const {
      return Access::isRead ? readLatency : writeLatency;
    }
  };
  template <class Access>
  Tx_Result access(uint64_t address, DataTransferRecord& record);
  template <class Access>
  Tx_Result accessMemory(const Part& part, uint64_t address, DataTransferRecord& record);
  template <class Access>
  Tx_Result accessDevice(uint64_t address, DataTransferRecord& record);
  template <class Access>
  Tx_Result accessDeviceInNarrowBeats(uint64_t address, DataTransferRecord& record);

  // Only for special end points; see special_access.cpp.
  template <class Access>
  Tx_Result accessSpecially(uint64_t address, DataTransferRecord& record);
  template <class Access>
  Tx_Result accessMemorySpecially(const Part& part, uint64_t address, DataTransferRecord& record);
  Tx_Result performAtomic(uint64_t address, const DataTransferRecord& record,
                          far_atomic::Operation& operation);
  template <class Access>
  void offerHostMemory(uint64_t address, DataTransferRecord& record);
  void reportWrite();
  void reportUnwritten(uint64_t address, const DataTransferRecord& record);

  template <class Access, Tx_Result (MemoryPage::*serve)(uint64_t, DataTransferRecord&)>
  struct EndPoint final : Channel<Access>::Handler {
    explicit EndPoint(MemoryPage& page) : page(page) {}
    Tx_Result handle(DownstreamRequest<Access>& request) override {
      request.record->attributes = &request.attributes();
      return (page.*serve)(request.address, *request.record);
    }
    MemoryPage& page;
  };
  template <class Access>
  struct EndPoints {
    explicit EndPoints(MemoryPage& page) : plain(page), device(page), special(page) {}
    EndPoint<Access, &MemoryPage::access<Access>> plain;
    EndPoint<Access, &MemoryPage::accessDevice<Access>> device;
    EndPoint<Access, &MemoryPage::accessSpecially<Access>> special;
  };

  /// Whether all accesses need the special end points.
  bool isSpecial() const;
  /// Whether the device serves the whole page, so that there is no need to look for the part.
  template <class Access>
  bool isDevice() const {
    return parts_.size() == 1 && parts_.front().mode<Access>() == accessMode::Device;
  }
  void findParts();
  const Part& partAt(uint64_t address) const;
  const Part& partWithStorage(uint64_t address);

  BusSlave& slave_;
  const uint64_t base_;
  std::vector<Part> parts_;
  uint8_t* storage_ = nullptr;   // the page's own; null until needed
  bool isWritten_ = false;       // `storage_` may contain more than the fill pattern
  bool hasDirectUsers_ = false;  // masters may hold pointers to the page
  bool hasLatency_ = false;
  bool isWatched_ = false;                             // a master wants to be told about the next write
  std::unique_ptr<std::bitset<kPageSize>> unwritten_;  // null unless the slave tracks this
  std::tuple<EndPoints<AccessRead>, EndPoints<AccessWrite>> endPoints_{*this, *this};
};

}  // namespace tq
