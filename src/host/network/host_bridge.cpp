#include "host/network/host_bridge.h"

#include <utility>

#include "components/view/kumo_base.h"
#include "host/network/user_net.h"
#include "host/network/vep_tun.h"

namespace {

/// The settings of the port "state". To use one, the controller writes its number, and then writes or reads
/// its value.
enum State : uint64_t { None, Worker, Offload, Reserved, StationAddress };
enum WorkerState : uint64_t { Stopped = 1, Running = 2 };

}  // namespace

const kt::ComponentType& HostBridgeComponent::type() {
  using T = HostBridgeComponent;
  static const kt::ComponentType type{
      .name = "HostBridge",
      .description = "Host Socket Interface Component",
      .version = "unreleased",
      .debugVersion = "11.14.24",
      .isReported = true,
      .firstParameterId = 0,
      .parameters = {{"interfaceName", &T::interfaceName, "", "Host Interface"},
                     {"userNetworking", &T::userNetworking, false, "Enable user-mode networking"},
                     {"userNetSubnet", &T::userNetSubnet, "172.20.51.0/24",
                      "Virtual subnet for user-mode networking"},
                     {"userNetPorts", &T::userNetPorts, "",
                      "Listening ports to expose in user-mode networking"},
                     {"userNetOptions", &T::userNetOptions, "",
                      "Control options for UserNet TCP/IP (for internal use only, please do not use)"}},
      .ports = {{"eth", &T::eth}, {"state", &T::state}},
      .wires = {{"eth.sendToSlave", &T::send}, {"state", &T::setState}, {"state", &T::getState}},
      .make = kt::make<T>};
  return type;
}

HostBridgeComponent::HostBridgeComponent(const kt::Creation& creation)
    : ComponentWithSchedulerAccess(creation), offload_(creation.params["offload"]) {}

void HostBridgeComponent::onBuilt() {
  const auto receive = [this](std::span<const uint8_t> bytes) {
    kt::EthernetFrame frame{bytes};
    if (!eth.sendToMaster.isUnbound()) eth.sendToMaster(&frame);
  };
  if (userNetworking) {
    backend_ = std::make_unique<UserNet>(*this, receive, scheduler_,
                                         UserNet::Settings{userNetSubnet, userNetPorts, userNetOptions});
    backend_->setOffload(offload_);
  } else if (!interfaceName.empty()) {
    backend_ = std::make_unique<VEPTun>(*this, receive, interfaceName);
  }
  const auto resume = [this] {
    if (backend_) backend_->resume();
  };
  const auto pause = [this] {
    if (backend_) backend_->pause();
  };
  turns_.exchange(*this, resume, pause);
  debugView().AddRegister({.name = "actualUserNetPorts",
                           .description = "Listening ports exposed in user-mode networking.",
                           .display = eslapi::KUMO_REGTYPE_STRING,
                           .attribute = eslapi::KUMO_REG_READ_ONLY},
                          [this] { return actualPorts(); });
}

void HostBridgeComponent::onConfigure(const kt::Params&) {
  if (!userNetworking && !userNetPorts.empty()) warn("userNetPorts has no effect without userNetworking");
  if (backend_ && !backend_->open()) backend_.reset();
}

std::string HostBridgeComponent::actualPorts() const {
  if (!userNetworking) return "Only valid for user-mode networking";
  const auto* network = dynamic_cast<const UserNet*>(backend_.get());
  return network ? network->actualPorts() : "";
}

bool HostBridgeComponent::hasBackend() {
  if (!backend_ && !userNetworking && interfaceName.empty() &&
      !std::exchange(hasWarnedOfMissingDevice_, true)) {
    warn("No TAP device is specified");
  }
  return backend_ != nullptr;
}

void HostBridgeComponent::send(kt::EthernetFrame* frame) {
  if (!hasBackend()) return;
  if (!backend_->sendFrame(frame->bytes))
    warn("Failed to send ethernet frame, size=" + std::to_string(frame->bytes.size()));
}

void HostBridgeComponent::setState(uint64_t value) {
  const uint64_t selected = std::exchange(selectedState_, None);
  if (selected == None) {
    if (value < Worker || value > StationAddress)
      return warn("Specify invalid state #" + std::to_string(value));
    selectedState_ = value;
  } else if (hasBackend()) {
    if (selected == Worker && value == Running) return backend_->start();
    if (selected == Worker && value == Stopped) return backend_->stop();
    if (selected == Offload) {
      if (value != backend_->offload()) backend_->setOffload(static_cast<uint32_t>(value));
      return;
    }
    warn("Ignore setting on state #" + std::to_string(selected));
  }
}

uint64_t HostBridgeComponent::getState() {
  const uint64_t selected = std::exchange(selectedState_, None);
  const bool isThere = hasBackend();
  if (selected == None) warn("Retrieve invalid state #0");
  if (!isThere) return 0;
  if (selected == Offload) return backend_->offload();
  if (selected != Worker) return 0;  // the controller keeps the other settings itself
  return backend_->isRunning() ? Running : Stopped;
}

void HostBridgeComponent::warn(const std::string& text) {
  printMessage(kt::MessageLevel::Warning, "%s", text.c_str());
}
