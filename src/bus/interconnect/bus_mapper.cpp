#include "bus/interconnect/bus_mapper.h"

#include <utility>

#include "bus/interconnect/intermediated_page.h"
#include "bus/serve_bus.h"

namespace tq {

template <uint32_t inputs, uint32_t outputs>
struct TQBusMapper::WithPorts final : TQBusMapper {
  explicit WithPorts(const kt::Creation& creation) : TQBusMapper(creation, inputs, outputs) {}
};

template <uint32_t inputs, uint32_t outputs>
const kt::ComponentType& TQBusMapper::typeWith(const char* description) {
  // A single port has no index in its name.
  static const auto publish = [](const std::span<Bus> TQBusMapper::*ports) {
    return [ports](kt::WroughtComponent& component, const std::string& name) {
      auto& all = static_cast<TQBusMapper&>(component).*ports;
      if (all.size() == 1) return component.publishPeerPort(name, all.front());
      for (uint32_t index = 0; index < all.size(); ++index) {
        component.publishPeerPort(name, index, all[index]);
      }
    };
  };
  static const kt::ComponentType type{.name = "TQBusMapper",
                                      .description = description,
                                      .kind = "Bus",
                                      .firstParameterId = 0,
                                      .ports = {{"tqbus_s", publish(&TQBusMapper::tqbus_s_)},
                                                {"tqbus_m", publish(&TQBusMapper::tqbus_m_)},
                                                {"control", &TQBusMapper::control_},
                                                {"reset", &TQBusMapper::reset_}},
                                      .make = kt::make<WithPorts<inputs, outputs>>};
  return type;
}

const kt::ComponentType& TQBusMapper::modifier() {
  return typeWith<1, 1>("Lets its owner decide about bus traffic");
}
const kt::ComponentType& TQBusMapper::modifierx2() {
  return typeWith<1, 2>("Lets its owner choose between two ways for bus traffic");
}
const kt::ComponentType& TQBusMapper::router() { return typeWith<1, 64>("Lets its owner route bus traffic"); }
const kt::ComponentType& TQBusMapper::router128() {
  return typeWith<1, 128>("Lets its owner route bus traffic");
}
const kt::ComponentType& TQBusMapper::crossBar() {
  return typeWith<256, 257>("Lets its owner route the bus traffic of many masters");
}

TQBusMapper::TQBusMapper(const kt::Creation& creation, uint32_t inputs, uint32_t outputs)
    : WroughtComponent(creation),
      BusNode(Kind::Mapper, *this),
      ports_(std::make_unique<Bus[]>(inputs + outputs)),
      tqbus_s_(ports_.get(), inputs),
      tqbus_m_(ports_.get() + inputs, outputs),
      messages_(*this, creation.params, control_, tqbus_s_, tqbus_m_) {
  inputs_.reserve(inputs);
  for (uint32_t index = 0; index < inputs; ++index) {
    serveBus(tqbus_s_[index], inputs_.emplace_back(*this, index));
  }
  trace.registerEventSource(deadlock_);
  trace.registerEventSource(activeDuringReset_);
  for (Bus& output : tqbus_m_) {
    output.busMapChanged.addBinding(
        [this](uint64_t base, uint64_t size) { tellMasters(Range::ofSize(base, size)); });
  }
  control_.allBusMapChanging.addBinding([this] { tellMasters(Range::all()); });
  control_.sendAllBusMapChangingToUpstreamPort.addBinding([this](uint32_t input) {
    if (input < inputs_.size()) inputs_[input].changes.report(Range::all());
  });
  control_.reset.addBinding([this] {
    setReset(true);
    setReset(false);
  });
  reset_.setValue.addBinding([this](kt::Signal::State state) { setReset(state == kt::Signal::State::Set); });
}

template <class Access>
Tx_Result TQBusMapper::access(DownstreamRequest<Access>& request, uint32_t input) {
  trafficSeen_ = true;
  if (inReset_ && !request.attributes().isDebug()) activeDuringReset_.fire();
  const Range page = Range::page(request.address);
  request.translate(page, page.first);
  RemapRequest question{.attributes = request.channel->attributes,
                        .address = request.address,
                        .input = input,
                        .isRead = Access::isRead && !request.record->atomic()};
  // `remap` may let simulated time pass, and other accesses may arrive meanwhile.
  const uint32_t answer = control_.remap.isUnbound() ? kPass : control_.remap(question);
  if (answer < tqbus_m_.size() && !tqbus_m_[answer].template doAccess<Access>().isUnbound()) {
    return passTo(tqbus_m_[answer], question, request);
  }

  request.channel->reusable = false;
  DataTransferRecord& record = *request.record;
  if (answer < tqbus_m_.size() && !request.attributes().isDebug() && !std::exchange(hasWarned_, true)) {
    printMessage(kt::MessageLevel::Warning, "accesses end in a bus error: nothing is connected to %s",
                 tqbus_m_[answer].getName().c_str());
  }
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

void TQBusMapper::tellMasters(Range changed) {
  for (Input& input : inputs_) input.changes.report(changed);
}

void TQBusMapper::setReset(bool asserted) {
  if (!resetSeen_ && trafficSeen_) {
    sendMessage(relativeInstancePath() +
                    " - Initial reset is after bus transactions have been observed at the slave port.",
                kt::MessageLevel::Fatal);
  }
  if (asserted && !inReset_) tellMasters(Range::all());
  inReset_ = asserted;
  resetSeen_ = true;
}

}  // namespace tq
