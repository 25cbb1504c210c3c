// The end of a bus. For each range of addresses, its owner decides whether memory or the device behind the
// slave serves the accesses.
#pragma once

#include <map>

#include "bus/bus_node.h"
#include "bus/memory_page.h"
#include "bus/page_storage.h"
#include "bus/ports.h"
#include "bus/range_map.h"
#include "components/component_type.h"
#include "trace/event_source.h"

namespace tq {

class BusSlave final : public kt::WroughtComponent, public BusNode {
 public:
  static const kt::ComponentType& type();
  explicit BusSlave(const kt::Creation& creation);

  template <class Access>
  Tx_Result access(DownstreamRequest<Access>& request);

 private:
  friend class MemoryPage;
  std::string details() const override;
  using PageMap = std::map<uint64_t, MemoryPage>;

  void onBuilt() override;

  MemoryPage& page(uint64_t localAddress);
  void setFillPattern(uint32_t first, uint32_t second);
  void setAccess(uint64_t base, uint64_t limit, accessType type, accessMode mode);
  /// Latencies are in seconds per byte.
  void provideStorage(uint64_t base, uint64_t limit, accessType type, const uint8_t* storage,
                      double readLatency, double writeLatency);
  /// Prepares a block of host memory for use through one pointer. Returns false if that isn't possible.
  bool openBlock(uint64_t first, uint64_t size);
  void fillPage(uint8_t* page) const;
  template <class Change>
  void changeRegions(Range range, Change change);
  /// Makes masters forget the routes and the host memory that they know for these addresses.
  void takeBack(Range localAddresses);
  void resetAccesses() { ++resets_; }

  /// Whether even ordinary accesses need the special end points of the pages.
  bool isSpecial() const {
    return config_.trackUnwrittenReads ||
           !(config_.kindMask >> static_cast<uint32_t>(Operation::Default) & 1);
  }
  void traceAtomic(uint64_t address, const TransactionAttributes& attributes,
                   const far_atomic::Operation& operation, const uint8_t* memory);

  uint32_t openRegionList();
  bool nextRegion(uint32_t handle, TQBusSlaveRegionInfo* info);

  Bus tqbus_s_;
  Device device_;
  BusSlaveControl control_;
  kt::Signal reset_;

  uint64_t size_ = 0;  // addresses wrap at this size; 0: they don't wrap
  uint32_t maxAccessWidth_ = 8;
  slave_config_t config_;
  uint32_t fill_[2] = {0, 0};
  RangeMap<SlaveRegion> regions_{{}};
  PageStorage storage_;
  PageMap pages_;
  bool hasWrapped_ = false;  // masters may know some memory by several addresses
  uint32_t resets_ = 0;

  kt::EventSource<uint64_t, uint8_t, uint64_t, uint64_t> uninitializedRead_{
      "ArchMsg.Warning.uninitialized_data_read",
      "Unwritten data read warning for ACCESSMODE_TRACKED_MEMORY.\nDISPLAY At %{PADDR:x}, %{WIDTH:d}bit read contains uninitialized bytes in position %{MASK:x}",
      {{"PADDR", "Physical address"},
       {"WIDTH", "Bit width of access"},
       {"MASK", "Set bits indicate uninitialized data in bits [63:0]"},
       {"MASK2", "Set bits indicate uninitialized data in bits [127:64]"}}};
  kt::EventSource<uint64_t, bool, uint32_t> unmonitoredExclusive_{
      "ArchMsg.Warning.unmonitored_exclusive_access",
      "Exclusive access to address not covered by an exclusive monitor.\nDISPLAY Exclusive %{NS:(|non-}secure %{DIRECTION:(write to|read from)} physical address %{PADDR:x} not covered by an exclusive monitor",
      {{"PADDR", "Physical address"},
       {"NS", "Transaction is Non-Secure"},
       {"DIRECTION", "Access direction (read/write)", {{0, "write"}, {1, "read"}}}}};
  using Bytes = std::span<const uint8_t>;
  kt::EventSource<uint32_t, uint64_t, bool, uint32_t, uint32_t, Bytes, Bytes, Bytes, Bytes> atomicAccess_{
      "ATOMIC_SLAVE_ACCESS",
      "Information on the atomic operation at slave side.",
      {{"MASTER", "ID of master which initiated the transaction"},
       {"PADDR", "Physical address"},
       {"NS", "Transaction is Non-Secure"},
       {"OPERATION", "Type of atomic operation"},
       {"ACCESS_RESULT", "Result of atomic access", {{0, "SUCCESS"}, {1, "READ_FAIL"}, {2, "WRITE_FAIL"}}},
       {"OPERAND_VALUE", "Incoming operand value provided by core", 16},
       {"COMPARE_VALUE", "Value to be compared with memory by CAS", 16},
       {"LOAD_VALUE", "Value to be loaded from memory as a result of atomic operation", 16},
       {"STORE_VALUE", "Value to be stored to memory as a result of atomic operation", 16}}};

  uint32_t nextHandle_ = 1;
  std::map<uint32_t, std::vector<TQBusSlaveRegionInfo>> regionLists_;  // by handle, in reverse order
};

}  // namespace tq
