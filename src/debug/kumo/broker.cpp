#include "debug/kumo/broker.h"

#include "framework/tasks.h"

namespace kumo {

using namespace eslapi;

Broker::~Broker() {
  if (!selections_.empty()) simulation_->RemoveCallbackObject(this);
}

uint64_t Broker::select(Channel& channel, const Wishes& wishes) {
  KUMOSimulationInfo_t info;
  uint32_t count = 0;
  broker_.GetSimulationInfos(0, 1, &info, &count);
  KUMOSimulation* const selected = broker_.SelectSimulation(info.id, this, nullptr);
  if (!selected) return 0;
  simulation_ = selected;
  if (selections_.empty()) simulation_->AddCallbackObject(this);  // once, however many debuggers there are
  selections_.push_back({channel.shared_from_this(), wishes});
  return ++handle_;
}

void Broker::silence(const Channel& channel) {
  for (Selection& selection : selections_)
    if (selection.channel.get() == &channel) selection.isSilent = true;
}

void Broker::release(const Channel& channel, bool shutdown) {
  const size_t left = std::erase_if(
      selections_, [&](const Selection& selection) { return selection.channel.get() == &channel; });
  if (left == 0) return;
  if (selections_.empty()) simulation_->RemoveCallbackObject(this);
  for (size_t i = 0; i < left; ++i) simulation_->Release(shutdown);
}

void Broker::tell(const Selection& selection, uint32_t callback, uint64_t handle,
                  const Arguments& arguments) {
  if (selection.isSilent) return;
  PacketWriter packet(selection.channel->version());
  packet.address(handle);
  arguments(packet);
  selection.channel->tell(callback, packet.all());
}

void Broker::Error(uint32_t first, uint32_t second, uint32_t third, const char* message) {
  for (const Selection& selection : selections_) {
    tell(selection, 166, selection.wishes.errorHandle, [&](PacketWriter& packet) {
      if (packet.version() >= kVersion6) packet.put(first).put(second);
      packet.put(third).countedText(message);
    });
  }
}

void Broker::simMessage(const char* text) {
  for (const Selection& selection : selections_) {
    if (selection.wishes.events[0])
      tell(selection, 167, selection.wishes.simulationHandle,
           [&](auto& packet) { packet.countedText(text); });
  }
}

/// Comes when the target's program has ended, and again with the run.
void Broker::simShutdown() {
  for (Selection& selection : selections_) {
    const bool isNews = !std::exchange(selection.knowsOfEnd, true) || !kt::TaskQueue::instance().isEnding();
    if (isNews && selection.wishes.events[1])
      tell(selection, 168, selection.wishes.simulationHandle, [](auto&) {});
  }
}

void Broker::simKilled() {
  for (const Selection& selection : selections_) {
    if (selection.wishes.events[2]) tell(selection, 169, selection.wishes.simulationHandle, [](auto&) {});
  }
}

}  // namespace kumo
