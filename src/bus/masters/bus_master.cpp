#include "bus/masters/bus_master.h"

#include <bit>

#include "bus/far_atomic.h"
#include "bus/fastmem/fast_port.h"
#include "bus/masters/streaming_generator.h"
#include "bus/masters/transaction_generator.h"
#include "bus/single_access.h"

namespace tq {

const kt::ComponentType& BusMaster::type() {
  static const kt::ComponentType type{.name = "TQBusMaster",
                                      .description = "Masters a bus for the component that it belongs to",
                                      .kind = "Bus",
                                      .firstParameterId = 0,
                                      .ports = {{"control", &BusMaster::control_},
                                                {"reset", &BusMaster::reset_},
                                                {"tqbus_m", &BusMaster::tqbus_m_}},
                                      .make = kt::make<BusMaster>};
  return type;
}

BusMaster::BusMaster(const kt::Creation& creation)
    : WroughtComponent(creation), BusNode(Kind::Master, *this) {
  trace.registerEventSource(deadlock_);
  control_.createTransactionGenerator.addBinding([this] { return new TransactionGenerator(*this); });
  control_.createStreamingTransactionGenerator.addBinding(
      [this] { return new StreamingTransactionGenerator(*this); });
  control_.createRandomContextTransactionGenerator.addBinding(
      [this] { return new RandomContextTransactionGenerator(*this); });
  control_.reset.addBinding([this] { resetAccesses(); });
  reset_.setValue.addBinding([this](kt::Signal::State state) {
    const bool wasInReset = std::exchange(inReset_, state == kt::Signal::State::Set);
    if (wasInReset && !inReset_) resetAccesses();
  });
  tqbus_m_.busMapChanged.addBinding([this](uint64_t base, uint64_t size) { forget(base, size); });
}

void BusMaster::onBuilt() {
  FastRAM::BusMaster* const store = FastRAM::store();
  if (store && store->selects(tqbus_m_.getHierarchicalName())) {
    fastPort_ = std::make_unique<FastRAM::FastPort>(*store, tqbus_m_);
  }
}

RouteTables& BusMaster::routes(const TransactionAttributes& attributes, Way way) {
  if (!fastPort_) way = Way::ByBus;
  return routes_.try_emplace({attributes, way}, port(way), attributes).first->second;
}

template <class Access>
Tx_Result BusMaster::access(const TransactionAttributes& attributes, uint64_t address,
                            DataTransferRecord& record, Way way) {
  if (!record.isSpecial()) {
    if constexpr (Access::isRead) {
      return routes(attributes, way).read.access(address, record);
    } else {
      return routes(attributes, way).write.access(address, record);
    }
  }
  const uint32_t resets = resets_;
  const Tx_Result result = accessOnce<Access>(port(way), attributes, address, record);
  return resets == resets_ ? result : Tx_Result::RESET_OCCURRED;
}

bool BusMaster::atomic(const TransactionAttributes& attributes, uint64_t address,
                       far_atomic::Operation& operation) {
  if (!operation.isWellFormed() || address % std::max<uint8_t>(operation.byteSize, 1)) {
    operation.response = Tx_Result::SLVERR;
    return false;
  }
  TransactionAttributes asRequest = attributes;
  asRequest.set(1u << 22, false);  // this bit and the next one are 0 in requests with a payload
  asRequest.userFlags &= ~1u;
  asRequest.requestFlags =
      (asRequest.requestFlags & ~TransactionAttributes::kClassMask) | TransactionAttributes::kPayloadClass;

  UserPayloadBase payload(UserPayloadBase::kFarAtomic, 64, &operation);
  AccessExtras extras{.userPayload = &payload};
  // For components on the route, which see an access of the operation's size.
  uint8_t data[16] = {};
  DataTransferRecord record{
      .data = data, .widthCode = std::bit_width(operation.byteSize) - 1, .extras = &extras};
  const Tx_Result result = access<AccessRead>(asRequest, address, record);
  const bool wasRefused = result != Tx_Result::OK && result != Tx_Result::WONT_PREFETCH;
  if (!operation.serviced && wasRefused) operation.response = result;
  return operation.serviced;
}

void BusMaster::forget(uint64_t base, uint64_t size) {
  const Range changed = Range::ofSize(base, size);
  for (auto& [key, routes] : routes_) {
    routes.read.forget(changed);
    routes.write.forget(changed);
  }
  if (changed.empty()) return;
  observers_.each([&](BusMasterObserver* observer) { observer->invalidateRange(changed); });
}

void BusMaster::resetAccesses() {
  ++resets_;
  for (auto& [key, routes] : routes_) {
    routes.read.reset();
    routes.write.reset();
  }
}

template Tx_Result BusMaster::access<AccessRead>(const TransactionAttributes&, uint64_t, DataTransferRecord&,
                                                 Way);
template Tx_Result BusMaster::access<AccessWrite>(const TransactionAttributes&, uint64_t, DataTransferRecord&,
                                                  Way);

}  // namespace tq
