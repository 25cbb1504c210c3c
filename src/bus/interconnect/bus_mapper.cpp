#include "bus/interconnect/bus_mapper.h"

#include <utility>

#include "bus/interconnect/intermediated_page.h"
#include "bus/serve_bus.h"

namespace tq {

template <uint32_t outputs>
struct TQBusMapper::WithOutputs final : TQBusMapper {
  explicit WithOutputs(const kt::Creation& creation) : TQBusMapper(creation, outputs) {}
};

kt::ComponentType TQBusMapper::describe(std::string name, std::string description) {
  auto publishOutputs = [](kt::WroughtComponent& component, const std::string& port) {
    auto& outputs = static_cast<TQBusMapper&>(component).tqbus_m_;
    if (outputs.size() == 1) return component.publishPeerPort(port, outputs.front());
    for (uint32_t index = 0; index < outputs.size(); ++index) {
      component.publishPeerPort(port, index, outputs[index]);
    }
  };
  return {.name = std::move(name),
          .description = std::move(description),
          .kind = "Bus",
          .ports = {{"tqbus_s", &TQBusMapper::tqbus_s_},
                    {"tqbus_m", publishOutputs},
                    {"control", &TQBusMapper::control_},
                    {"reset", &TQBusMapper::reset_}}};
}

const kt::ComponentType& TQBusMapper::modifier() {
  static const kt::ComponentType type = [] {
    auto modifier = describe("TQBusMapper", "Lets its owner decide about bus traffic");
    modifier.make = kt::make<WithOutputs<1>>;
    return modifier;
  }();
  return type;
}

const kt::ComponentType& TQBusMapper::router() {
  static const kt::ComponentType type = [] {
    auto router = describe("TQBusMapper", "Lets its owner route bus traffic");
    router.make = kt::make<WithOutputs<64>>;
    return router;
  }();
  return type;
}

TQBusMapper::TQBusMapper(const kt::Creation& creation, uint32_t outputs)
    : WroughtComponent(creation), BusNode(Kind::Mapper, *this), tqbus_m_(outputs) {
  serveBus(tqbus_s_, *this);
  trace.registerEventSource(deadlock_);
  trace.registerEventSource(activeDuringReset_);
  for (Bus& output : tqbus_m_) {
    output.busMapChanged.addBinding(
        [this](uint64_t base, uint64_t size) { changes_.tell(Range::ofSize(base, size)); });
  }
  control_.allBusMapChanging.addBinding([this] { changes_.tell(Range::all()); });
  control_.sendAllBusMapChangingToUpstreamPort.addBinding([this](uint32_t input) {
    if (input == 0) changes_.tell(Range::all());
  });
  control_.reset.addBinding([this] {
    setReset(true);
    setReset(false);
  });
  reset_.setValue.addBinding([this](kt::Signal::State state) { setReset(state == kt::Signal::State::Set); });
}

template <class Access>
Tx_Result TQBusMapper::access(DownstreamRequest<Access>& request) {
  trafficSeen_ = true;
  if (inReset_ && !request.attributes().isDebug()) activeDuringReset_.fire();
  const Range page = Range::page(request.address);
  request.translate(page, page.first);
  RemapRequest question{.attributes = request.channel->attributes,
                        .address = request.address,
                        .isRead = Access::isRead && !request.record->atomic()};
  // The answer may take simulated time, and others may ask meanwhile.
  const uint32_t answer = control_.remap.isUnbound() ? kPass : control_.remap(question);
  if (answer < tqbus_m_.size() && !tqbus_m_[answer].template doAccess<Access>().isUnbound()) {
    return passTo(tqbus_m_[answer], question, request);
  }

  request.channel->reusable = false;
  DataTransferRecord& record = *request.record;
  if (answer != kReadAsZero) return record.finish(Tx_Result::SLVERR);
  if (!request.fits()) return kTooLong;
  if (record.beats == 0) return Tx_Result::WONT_PREFETCH;
  if (Access::isRead) std::memset(record.data, 0, record.bytes());
  return record.finish(Tx_Result::OK);
}

template <class Access>
Tx_Result TQBusMapper::passTo(Bus& output, const RemapRequest& question, DownstreamRequest<Access>& request) {
  if constexpr (Access::isRead) {
    if (question.readObserver) request.observe(*question.readObserver);
  } else {
    if (question.writeObserver) request.observe(*question.writeObserver);
  }
  if (!question.intermediary) return output.doAccess<Access>()(&request);
  request.channel->ownedHandler =
      std::make_unique<IntermediatedChannelEnd<Access>>(*question.intermediary, request, output);
  return request.arrive(*request.channel->ownedHandler);
}

void TQBusMapper::setReset(bool asserted) {
  if (!resetSeen_ && trafficSeen_) {
    printMessage(kt::MessageLevel::Fatal,
                 "Initial reset is after bus transactions have been observed at the slave port.");
  }
  if (asserted && !inReset_) changes_.tell(Range::all());
  inReset_ = asserted;
  resetSeen_ = true;
}

}  // namespace tq
