#include "bus/interconnect/bus_mapper.h"

#include <utility>

#include "bus/whole_transactions.h"

namespace tq {

namespace {

/// The end of the way for a page whose accesses an intermediary looks at one by one. It finds the way behind
/// the mapper for itself; the master never learns of it, so nothing gets past the intermediary.
template <class Access>
class IntermediatedWay final : public Channel<Access>::Handler, public Downstream {
 public:
  IntermediatedWay(RemapTransactionIntermediary& intermediary, Bus& output,
                   const TransactionAttributes& attributes)
      : intermediary_(intermediary), output_(output), attributes_(attributes) {}

  Tx_Result handle(DownstreamRequest<Access>& request) override {
    request.record->refuseDirectAccess();
    if constexpr (Access::isRead) {
      return intermediary_.read(request.address, *request.record, *this);
    } else {
      return intermediary_.write(request.address, *request.record, *this);
    }
  }

  const TransactionAttributes& attributes() const override { return attributes_; }

  Tx_Result pass(uint64_t address, DataTransferRecord& record) override {
    record.refuseDirectAccess();
    const auto known = channel_;  // the access itself may revoke it
    if (known && known->reusable && known->isComplete()) return known->run(address, record);

    const auto found = channel_ = std::make_shared<Channel<Access>>(attributes_);
    if (isRevoked_) found->reusable = false;
    DownstreamRequest<Access> request(*found, address, record);
    return output_.doAccess<Access>()(&request);
  }

  void channelRevoked() override {
    isRevoked_ = true;
    if (const auto channel = std::exchange(channel_, nullptr)) channel->revoke();
  }

 private:
  RemapTransactionIntermediary& intermediary_;
  Bus& output_;
  const TransactionAttributes attributes_;
  std::shared_ptr<Channel<Access>> channel_;
  bool isRevoked_ = false;
};

}  // namespace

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
    auto modifier = describe("TQBusModifier", "Lets its owner decide about bus traffic");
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
    : WroughtComponent(creation), tqbus_m_(outputs) {
  tqbus_s_.doReadAccess.addBinding(
      [this](DownstreamRequest<AccessRead>* request) { return access(*request); });
  tqbus_s_.doWriteAccess.addBinding(
      [this](DownstreamRequest<AccessWrite>* request) { return access(*request); });
  serveWholeTransactions(tqbus_s_);
  trace.registerEventSource(activeDuringReset_);
  for (Bus& output : tqbus_m_) {
    output.busMapChanged.addBinding(
        [this](uint64_t base, uint64_t size) { tellMasters(Range::ofSize(base, size)); });
  }
  control_.allBusMapChanging.addBinding([this] { tellMasters(Range::all()); });
  control_.sendAllBusMapChangingToUpstreamPort.addBinding([this](uint32_t input) {
    if (input == 0) tellMasters(Range::all());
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
  RemapRequest question{
      .attributes = request.channel->attributes, .address = request.address, .isRead = Access::isRead};
  // The answer may take simulated time, and others may ask meanwhile.
  const uint32_t answer = control_.remap.isUnbound() ? kPass : control_.remap(question);
  if (answer < tqbus_m_.size() && !tqbus_m_[answer].template doAccess<Access>().isUnbound()) {
    return passTo(tqbus_m_[answer], question, request);
  }

  request.channel->reusable = false;
  DataTransferRecord& record = *request.record;
  if (answer != kReadAsZero) return record.finish(Tx_Result::SLVERR);
  if (!request.fits()) return Tx_Result::None;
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
      std::make_unique<IntermediatedWay<Access>>(*question.intermediary, output, question.attributes);
  return request.arrive(*request.channel->ownedHandler);
}

void TQBusMapper::tellMasters(Range changed) {
  if (isTelling_ || changed.empty() || tqbus_s_.busMapChanged.isUnbound()) return;
  isTelling_ = true;
  tqbus_s_.busMapChanged(changed.first, changed.size());
  isTelling_ = false;
}

void TQBusMapper::setReset(bool asserted) {
  if (!resetSeen_ && trafficSeen_) {
    sendMessage(
        getName() + " - Initial reset is after bus transactions have been observed at the slave port.\n",
        kt::MessageLevel::Fatal);
  }
  if (asserted && !inReset_) tellMasters(Range::all());
  inReset_ = asserted;
  resetSeen_ = true;
}

}  // namespace tq
