// The component through which a device accesses a bus. It creates generators, and remembers the routes that
// they find until the bus reports a change.
#pragma once

#include <map>

#include "bus/bus_node.h"
#include "bus/masters/route_table.h"
#include "components/component_type.h"
#include "foundations/listeners.h"
#include "trace/event_source.h"

namespace tq {

/// What the master remembers for one set of attributes.
struct RouteTables {
  RouteTables(Bus& port, const TransactionAttributes& attributes)
      : read(port, attributes), write(port, attributes) {}

  RouteTable<AccessRead> read;
  RouteTable<AccessWrite> write;
};

/// Gets told when something that a master has learned about the bus is no longer valid.
class BusMasterObserver {
 public:
  virtual ~BusMasterObserver() = default;
  virtual void invalidateRange(Range addresses) = 0;
};

class BusMaster final : public kt::WroughtComponent, public BusNode {
 public:
  /// Callers choose whether fast memory may serve them. `TransactionGenerator` always uses the bus.
  enum class Way { ByFastMemory, ByBus };

  static const kt::ComponentType& type();
  explicit BusMaster(const kt::Creation& creation);

  /// Performs any access, including special ones.
  template <class Access>
  Tx_Result access(const TransactionAttributes& attributes, uint64_t address, DataTransferRecord& record,
                   Way way = Way::ByFastMemory);
  /// Changes memory at its target in one request, and puts the outcome into the operation. Returns false if
  /// the target can't perform it; `response` then tells whether it was refused on the way. An operation that
  /// no target can perform isn't sent.
  bool atomic(const TransactionAttributes& attributes, uint64_t address, far_atomic::Operation& operation);

  /// For callers that get no answer, and know which parts are held in reset.
  void reportPotentialDeadlock(bool masterReset, bool interconnectReset, bool slaveReset) {
    deadlock_.fire(masterReset, interconnectReset, slaveReset);
  }

  /// What is known for these attributes. The reference is valid as long as the master exists.
  RouteTables& routes(const TransactionAttributes& attributes, Way way = Way::ByFastMemory);
  /// Every observer is told about every change.
  void addObserver(BusMasterObserver& observer) { observers_.add(&observer); }
  void removeObserver(BusMasterObserver& observer) { observers_.remove(&observer); }

 private:
  void onBuilt() override;
  void onReset(int) override { topology().discover(); }
  void discoverOutputs() override { discoverDownstream(tqbus_m_); }
  Bus& port(Way way) { return way == Way::ByFastMemory && fastPort_ ? *fastPort_ : tqbus_m_; }
  void forget(uint64_t base, uint64_t size);
  void resetAccesses();

  TransactionMasterControl control_;
  kt::Signal reset_;
  Bus tqbus_m_;
  std::unique_ptr<Bus> fastPort_;  // null unless the master uses fast memory
  std::map<std::pair<TransactionAttributes, Way>, RouteTables> routes_;
  kt::Listeners<BusMasterObserver*> observers_;
  uint32_t resets_ = 0;
  kt::EventSource<bool, bool, bool> deadlock_{"ArchMsg.Warning.BusDeadlockDetected",
                                              "A potential bus deadlock has been detected",
                                              {{"MASTER_RESET", "Bus master reset"},
                                               {"INTERCONNECT_RESET", "Bus interconnect reset"},
                                               {"SLAVE_RESET", "Bus slave reset"}}};
  bool inReset_ = false;
};

}  // namespace tq
