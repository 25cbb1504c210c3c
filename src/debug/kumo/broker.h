// The debuggers that work with the simulation as a whole. The simulation sees them as one callback object.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "components/view/simulation.h"
#include "debug/kumo/channel.h"
#include "foundations/listeners.h"

namespace kumo {

/// Only the simulation thread may use this class.
class Broker final : public eslapi::KUMOErrorCallback, public eslapi::KUMOSimulationCallback {
 public:
  Broker(eslapi::KUMOSimulation& simulation, eslapi::KUMOBroker& broker)
      : simulation_(simulation), broker_(broker) {}
  ~Broker() override;

  /// The events that a debugger wants from the simulation, and the handles of its own callback objects.
  struct Subscription {
    uint64_t errorHandle = 0;
    uint64_t simulationHandle = 0;
    std::array<bool, 3> events{};  // messages, shutdown, kill
  };
  /// Selects the simulation for a debugger, until it is released, and returns the simulation's handle.
  uint64_t select(Channel& channel, const Subscription& subscription);
  /// The debugger gets events from now on, once for each call of this function.
  void subscribe(Channel& channel, const Subscription& subscription);
  /// The debugger gets no more events.
  void unsubscribe(const Channel& channel);
  /// Releases a selection. Debuggers share the simulation: one that releases it needn't have selected it, and
  /// still gets events.
  void release(const Channel& channel, bool shutdown);
  /// Call this when the debugger has disconnected.
  void forget(const Channel& channel);
  /// Null until a debugger has selected the simulation. Its handle is 0 until then.
  eslapi::KUMOSimulation* simulation() const { return handle_ ? &simulation_ : nullptr; }
  uint64_t handle() const { return handle_; }

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<KUMOErrorCallback, KUMOSimulationCallback>(this, name, minRevision,
                                                                       actualRevision);
  }
  void Error(uint32_t first, uint32_t second, uint32_t third, const char* message) override;
  void simMessage(const char* text) override;
  void simShutdown() override;
  void simKilled() override;

 private:
  struct Listener {
    std::shared_ptr<Channel> channel;
    Subscription subscription;
    bool knowsOfShutdown = false;
  };
  using Arguments = std::function<void(PacketWriter&)>;

  static void notify(const Listener& listener, uint32_t callback, uint64_t handle,
                     const Arguments& arguments);
  void updateRegistration();

  eslapi::KUMOSimulation& simulation_;
  eslapi::KUMOBroker& broker_;
  uint64_t handle_ = 0;
  kt::Listeners<std::shared_ptr<Listener>> listeners_;
  std::vector<const Channel*> selections_;  // the debugger of each one that isn't released yet
  bool isRegistered_ = false;
};

}  // namespace kumo
