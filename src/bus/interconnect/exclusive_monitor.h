// Global exclusive monitors: a store-exclusive to the memory behind this component fails if another master
// has written there since the load-exclusive.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "bus/interconnect/gate.h"
#include "framework/ports.h"
#include "trace/event_source.h"

namespace tq {

class TQBusExclusiveMonitor final : public Gate {
 public:
  static const kt::ComponentType& type();
  explicit TQBusExclusiveMonitor(const kt::Creation& creation);
  ~TQBusExclusiveMonitor() override;

 private:
  /// Why a monitor changed, as the trace reports it.
  enum class Trigger : uint8_t {
    ExclusiveStoreSuccess = 0,
    ExclusiveStoreFail = 1,
    ExclusiveStoreSuccessOther = 2,
    StoreSame = 3,
    StoreOther = 4,
    Reset = 5,
    Evicted = 6,
    FarAtomic = 7,
    ExclusiveLoad = 9,
  };
  enum class TransactionType : uint8_t { LDREX = 0, STREX = 1, STORE = 2 };

  /// A master in one of its four security states.
  struct Master {
    uint32_t id = 0;
    bool nonSecure = false;
    bool securityHigh = false;
    bool hasStateOf(const Master& other) const {
      return nonSecure == other.nonSecure && securityHigh == other.securityHigh;
    }
    auto operator<=>(const Master&) const = default;
  };
  struct Monitor {
    bool isExclusive = false;
    Master owner;
    uint64_t address = 0;  // of the granule
    int32_t widthCode = -1;
  };
  /// Watches the traffic of one master.
  struct Watch;

  void onBuilt() override;
  void showMonitors();
  void serialize(cp::SerializationInterface& state);
  void onReset(int level) override;
  uint32_t remap(RemapRequest& request) override;
  bool isOfInterest(const TransactionAttributes& attributes) const;

  Tx_Result loadExclusive(const Master& master, DownstreamRequest<AccessRead>& request);
  Tx_Result storeExclusive(const Master& master, DownstreamRequest<AccessWrite>& request);
  Tx_Result store(const Master& master, DownstreamRequest<AccessWrite>& request);
  Tx_Result farAtomic(const Master& master, DownstreamRequest<AccessRead>& request);

  uint64_t granule(uint64_t address) const { return address >> log2GranuleSize_ << log2GranuleSize_; }
  bool securityMatches(const Monitor& monitor, const Master& master) const {
    return !matchSecureState_ || monitor.owner.hasStateOf(master);
  }
  template <class Access>
  bool concerns(const DownstreamRequest<Access>& request, const Master& master, const Monitor& monitor,
                bool mustMatchWidth) const;
  std::span<Monitor> inUse() { return {monitors_.data(), inUse_}; }
  Monitor& chooseMonitor(const Master& master);
  void clear(Monitor& monitor, Trigger trigger);
  void takeBackDirectStores(const Master& master, uint64_t address);
  void traceMonitor(const Monitor& monitor, Trigger trigger);
  template <class Access>
  void traceTransaction(TransactionType type, const Master& master, const DownstreamRequest<Access>& request,
                        Tx_Result result);

  bool enabled_;
  uint32_t numberOfMonitors_;
  uint32_t log2GranuleSize_;
  bool matchAccessWidth_;
  bool monitorNonExclusiveStores_;
  bool clearOnAtomicFromSameMaster_;
  bool matchSecureState_;
  uint32_t shareabilityDomain_;
  bool matchWidthOfNonExclusiveStores_;
  bool clearOnAddressMismatch_;
  uint32_t monitorAccessLevel_;

  kt::Signal excl_cleared_;
  std::vector<Monitor> monitors_;
  uint32_t inUse_ = 0;  // all monitors from this index on are open
  uint32_t nextEvicted_ = 0;
  std::map<Master, std::unique_ptr<Watch>> watches_;
  std::map<uint64_t, std::set<Master>> directStores_;  // by page: masters that can write there unseen

  kt::EventSource<uint32_t, uint8_t, uint64_t, uint8_t, uint16_t, uint16_t, uint8_t> monitorTrace_;
  kt::EventSource<uint8_t, uint32_t, uint8_t, uint64_t, uint16_t, uint64_t, uint8_t> transactionTrace_;
};

}  // namespace tq
