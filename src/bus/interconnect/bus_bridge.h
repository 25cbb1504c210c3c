// Passes bus traffic to a device, and remembers the host memory that the device offers: later accesses to it
// don't reach the device.
#pragma once

#include <set>
#include <string>

#include "bus/bus_node.h"
#include "bus/channel.h"
#include "bus/interconnect/bridge_statistics.h"
#include "bus/interconnect/direct_access_cache.h"
#include "bus/map_changes.h"
#include "bus/ports.h"
#include "components/component_type.h"
#include "trace/event_source.h"

namespace tq {

/// For the owner of a bridge.
struct BusBridgeControl : kt::Port {
  /// Takes back host memory. The range includes `end`.
  kt::SlaveConnector<void(uint64_t base, uint64_t end)> revokePrefetch{this, "revokePrefetch"};
  kt::SlaveConnector<void(slave_config_t*)> configure{this, "configure"};
};

class TQBusBridge final : public kt::WroughtComponent, public BusNode {
 public:
  static const kt::ComponentType& type();
  explicit TQBusBridge(const kt::Creation& creation);
  ~TQBusBridge() override;

  template <class Access>
  Tx_Result access(DownstreamRequest<Access>& request);

 private:
  /// The end of all channels to the bridge.
  template <class Access>
  struct EndPoint final : Channel<Access>::Handler {
    explicit EndPoint(TQBusBridge& bridge) : bridge(bridge) {}
    Tx_Result handle(DownstreamRequest<Access>& request) override;
    void channelRevoked() override { --bridge.channels_[Access::isRead]; }
    TQBusBridge& bridge;
  };
  void onBuilt() override;
  std::string details() const override { return "TQBus -> Device"; }
  void discoverOutputs() override;
  void showStatistics();
  template <class Access>
  Tx_Result serve(uint64_t address, DataTransferRecord& record);
  template <class Access>
  bool serveFromCache(uint64_t address, DataTransferRecord& record);
  template <class Access>
  Tx_Result callDevice(uint64_t address, DataTransferRecord& record);
  /// Remembers the host memory that the device has offered for this kind of access; false if there is none.
  template <class Access>
  bool remember(uint64_t address, const DataTransferRecord& record);
  void revoke(Range range);
  /// If masters have a page only for reading, tells them about the next write to it.
  template <class Access>
  void watchWrites(uint64_t address, const DataTransferRecord& record);
  void takeBack(Range range);
  void dumpCache();
  uint64_t* timed(uint64_t& total) { return *report_ ? &total : nullptr; }

  Bus tqbus_s_;
  Device device_;
  BusBridgeControl control_;
  kt::Signal reset_;
  kt::Signal dump_dmi_;

  uint64_t minRangeToCache_;
  std::string dmiCacheName_, dmiContainerType_, countersFileName_, dumpFileName_;

  MapChanges changes_{tqbus_s_};
  slave_config_t config_;
  std::unique_ptr<DirectAccessCache> cache_;
  std::set<uint64_t> watched_;  // pages that masters have for reading only
  EndPoint<AccessRead> reader_{*this};
  EndPoint<AccessWrite> writer_{*this};
  uint64_t channels_[2] = {0, 0};  // for writes and for reads
  uint32_t resets_ = 0;
  BridgeStatistics statistics_;
  std::unique_ptr<ReportTarget> report_;  // times are measured only if there is one

  kt::EventSource<char, char, uint64_t, uint64_t, uint64_t, uint64_t> trace_{
      "BRIDGE_DMI",
      "DMI information from TQBus to TOVU-TQ bridge",
      {{"Op",
        "D = Downstream call, N = New range received, I = Invalidate from downstream, M = invalidate from upstream monitor"},
       {"Access", "R = Read, W = Write, r = Prefetch only read, w = Prefetch only write, I = Invalidate"},
       {"ADDR", "Address of the operation"},
       {"R_START", "Range start"},
       {"R_END", "Range end"},
       {"R_PTR", "Range pointer"}}};
};

}  // namespace tq
