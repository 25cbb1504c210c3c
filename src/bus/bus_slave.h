// The end of a bus: serves accesses from memory or by the device behind it, as its owner decides for each
// range.
#pragma once

#include <map>

#include "bus/memory_page.h"
#include "bus/ports.h"
#include "bus/range_map.h"
#include "components/component_type.h"
#include "trace/event_source.h"

namespace tq {

class BusSlave final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  explicit BusSlave(const kt::Creation& creation);

  template <class Access>
  Tx_Result access(DownstreamRequest<Access>& request);

 private:
  friend class MemoryPage;
  using PageMap = std::map<uint64_t, MemoryPage>;

  void onBuilt() override;

  MemoryPage& page(uint64_t localAddress);
  /// The device serves the access, one call for each beat.
  template <class Access>
  Tx_Result callDevice(uint64_t address, DataTransferRecord& record);
  template <class Access>
  Tx_Result callDeviceInNarrowBeats(uint64_t address, DataTransferRecord& record);
  void setFillPattern(uint32_t first, uint32_t second);
  void setAccess(uint64_t base, uint64_t limit, accessType type, accessMode mode);
  void provideStorage(uint64_t base, uint64_t limit, accessType type, const uint8_t* storage);
  template <class Change>
  void changeRegions(Range range, Change change);
  void takeBack(Range localAddresses);
  void resetAccesses() { ++resets_; }

  uint32_t openRegionList();
  bool nextRegion(uint32_t handle, TQBusSlaveRegionInfo* info);

  Bus tqbus_s_;
  Device device_;
  BusSlaveControl control_;
  kt::Signal reset_;

  uint64_t size_ = 0;  // addresses wrap there; 0: they don't
  uint32_t maxAccessWidth_ = 8;
  slave_config_t config_;
  uint32_t fill_[2] = {0, 0};
  RangeMap<SlaveRegion> regions_{{}};
  PageMap pages_;
  bool hasWrapped_ = false;  // masters know some memory by several addresses
  uint32_t resets_ = 0;

  kt::EventSource<uint64_t, bool, uint32_t> unmonitoredExclusive_{
      "ArchMsg.Warning.unmonitored_exclusive_access",
      "Exclusive access to address not covered by an exclusive monitor.\nDISPLAY Exclusive %{NS:(|non-}secure %{DIRECTION:(write to|read from)} physical address %{PADDR:x} not covered by an exclusive monitor",
      {{"PADDR", "Physical address"},
       {"NS", "Transaction is Non-Secure"},
       {"DIRECTION", "Access direction (read/write)", {{0, "write"}, {1, "read"}}}}};

  uint32_t nextHandle_ = 1;
  std::map<uint32_t, std::vector<TQBusSlaveRegionInfo>> regionLists_;  // the next one last
};

}  // namespace tq
