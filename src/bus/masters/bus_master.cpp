#include "bus/masters/bus_master.h"

#include "bus/masters/transaction_generator.h"

namespace tq {

const kt::ComponentType& BusMaster::type() {
  static const kt::ComponentType type{.name = "TQBusMaster",
                                      .description = "Masters a bus for the component that it belongs to",
                                      .kind = "Bus",
                                      .ports = {{"control", &BusMaster::control_},
                                                {"reset", &BusMaster::reset_},
                                                {"tqbus_m", &BusMaster::tqbus_m_}},
                                      .make = kt::make<BusMaster>};
  return type;
}

BusMaster::BusMaster(const kt::Creation& creation) : WroughtComponent(creation) {
  control_.createTransactionGenerator.addBinding([this] { return new TransactionGenerator(*this); });
  control_.createRandomContextTransactionGenerator.addBinding(
      [this] { return new RandomContextTransactionGenerator(*this); });
  control_.reset.addBinding([this] { resetAccesses(); });
  reset_.setValue.addBinding([this](kt::Signal::State state) {
    const bool wasInReset = std::exchange(inReset_, state == kt::Signal::State::Set);
    if (wasInReset && !inReset_) resetAccesses();
  });
  tqbus_m_.busMapChanged.addBinding([this](uint64_t base, uint64_t size) { forget(base, size); });
}

RouteTables& BusMaster::routes(const TransactionAttributes& attributes) {
  return routes_.try_emplace(attributes, tqbus_m_, attributes).first->second;
}

void BusMaster::forget(uint64_t base, uint64_t size) {
  const Range changed = Range::ofSize(base, size);
  for (auto& [attributes, routes] : routes_) {
    routes.read.forget(changed);
    routes.write.forget(changed);
  }
  if (observer_ && !changed.empty()) observer_->invalidateRange(changed);
}

void BusMaster::resetAccesses() {
  for (auto& [attributes, routes] : routes_) {
    routes.read.reset();
    routes.write.reset();
  }
}

}  // namespace tq
