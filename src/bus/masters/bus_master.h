// The component through which a device masters a bus. It hands out generators and keeps what they learn about
// the bus, until the bus says that it has changed.
#pragma once

#include <map>

#include "bus/masters/route_table.h"
#include "components/component_type.h"

namespace tq {

/// What the master remembers for one set of attributes.
struct RouteTables {
  RouteTables(Bus& port, const TransactionAttributes& attributes)
      : read(port, attributes), write(port, attributes) {}

  RouteTable<AccessRead> read;
  RouteTable<AccessWrite> write;
};

/// Is told when what a master has learned about the bus no longer holds.
class BusMasterObserver {
 public:
  virtual ~BusMasterObserver() = default;
  virtual void invalidateRange(Range addresses) = 0;
};

class BusMaster final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  explicit BusMaster(const kt::Creation& creation);

  /// Stays valid as long as the master.
  RouteTables& routes(const TransactionAttributes& attributes);
  void setObserver(BusMasterObserver* observer) { observer_ = observer; }

 private:
  void forget(uint64_t base, uint64_t size);
  void resetAccesses();

  TransactionMasterControl control_;
  kt::Signal reset_;
  Bus tqbus_m_;
  std::map<TransactionAttributes, RouteTables> routes_;
  BusMasterObserver* observer_ = nullptr;
  bool inReset_ = false;
};

}  // namespace tq
