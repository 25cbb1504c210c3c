#include "debug/kumo/broker.h"

#include <algorithm>
#include <utility>

#include "foundations/tasks.h"

namespace kumo {

using namespace eslapi;

Broker::~Broker() {
  if (isRegistered_) simulation_.RemoveCallbackObject(this);
}

uint64_t Broker::select(Channel& channel, const Subscription& subscription) {
  subscribe(channel, subscription);
  KUMOSimulationInfo_t info;
  uint32_t count = 0;
  broker_.GetSimulationInfos(0, 1, &info, &count);
  if (!broker_.SelectSimulation(info.id, this, nullptr)) return 0;
  selections_.push_back(&channel);
  updateRegistration();
  return ++handle_;
}

void Broker::subscribe(Channel& channel, const Subscription& subscription) {
  listeners_.add(std::make_shared<Listener>(Listener{channel.shared(), subscription}));
  updateRegistration();
}

void Broker::unsubscribe(const Channel& channel) {
  listeners_.each([&](const auto& listener) {
    if (listener->channel.get() == &channel) listeners_.remove(listener);
  });
  updateRegistration();
}

void Broker::release(const Channel& channel, bool shutdown) {
  if (!selections_.empty()) {
    const auto own = std::ranges::find(selections_, &channel);
    selections_.erase(own == selections_.end() ? selections_.begin() : own);
  } else if (!shutdown) {
    return;
  }
  simulation_.Release(shutdown);
  updateRegistration();
}

void Broker::forget(const Channel& channel) {
  unsubscribe(channel);
  for (auto left = std::ranges::count(selections_, &channel); left > 0; --left) release(channel, false);
}

/// Without a callback object, the simulation prints its messages and shuts down by itself.
void Broker::updateRegistration() {
  const bool isWanted = !listeners_.empty() || !selections_.empty();
  if (std::exchange(isRegistered_, isWanted) == isWanted) return;
  isWanted ? simulation_.AddCallbackObject(this) : simulation_.RemoveCallbackObject(this);
}

void Broker::notify(const Listener& listener, uint32_t callback, uint64_t handle,
                    const Arguments& arguments) {
  PacketWriter packet(listener.channel->version());
  packet.address(handle);
  arguments(packet);
  listener.channel->notify(callback, packet.all());
}

void Broker::Error(uint32_t first, uint32_t second, uint32_t third, const char* message) {
  listeners_.each([&](const auto& listener) {
    notify(*listener, SimulationError, listener->subscription.errorHandle, [&](PacketWriter& packet) {
      if (packet.version() >= kVersion6) packet.put(first).put(second);
      packet.put(third).countedText(message);
    });
  });
}

void Broker::simMessage(const char* text) {
  listeners_.each([&](const auto& listener) {
    if (listener->subscription.events[0])
      notify(*listener, SimulationMessage, listener->subscription.simulationHandle,
             [&](auto& packet) { packet.countedText(text); });
  });
}

/// Called when the target's program has ended, and again when the run ends. The run only waits for debuggers
/// that have selected the simulation.
void Broker::simShutdown() {
  listeners_.each([&](const auto& listener) {
    const bool isNews =
        !std::exchange(listener->knowsOfShutdown, true) || !kt::TaskQueue::instance().isEnding();
    if (isNews && listener->subscription.events[1])
      notify(*listener, SimulationShutdown, listener->subscription.simulationHandle, [](auto&) {});
  });
  if (selections_.empty()) simulation_.Release(false);
}

void Broker::simKilled() {
  listeners_.each([&](const auto& listener) {
    if (listener->subscription.events[2])
      notify(*listener, SimulationKilled, listener->subscription.simulationHandle, [](auto&) {});
  });
}

}  // namespace kumo
