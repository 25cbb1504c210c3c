// The debuggers that have selected the simulation as a whole. To the simulation they are one callback object.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "components/view/simulation.h"
#include "debug/kumo/channel.h"

namespace kumo {

/// All of it belongs to the simulation thread.
class Broker final : public eslapi::KUMOErrorCallback, public eslapi::KUMOSimulationCallback {
 public:
  Broker(eslapi::KUMOSimulation& simulation, eslapi::KUMOBroker& broker)
      : simulation_(simulation), broker_(broker) {}
  ~Broker() override;

  /// What a debugger wants to hear of the simulation, and by which handles it knows its own callback objects.
  struct Wishes {
    uint64_t errorHandle = 0;
    uint64_t simulationHandle = 0;
    std::array<bool, 3> events{};  // messages, the end, a violent end
  };
  /// Gives the handle of the simulation. The debugger counts as one more until it is released.
  uint64_t select(Channel& channel, const Wishes& wishes);
  /// The debugger hears of the simulation from now on; once for each time that it has asked.
  void listen(Channel& channel, const Wishes& wishes);
  /// The debugger wants to hear nothing more.
  void silence(const Channel& channel);
  /// Debuggers share the simulation: whoever releases it needn't have selected it, and goes on listening.
  void release(const Channel& channel, bool shutdown);
  /// The debugger has left.
  void forget(const Channel& channel);
  /// Null, and the handle 0, until somebody has selected it.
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
    Wishes wishes;
    bool knowsOfEnd = false;
  };
  using Arguments = std::function<void(PacketWriter&)>;

  static void tell(const Listener& listener, uint32_t callback, uint64_t handle, const Arguments& arguments);
  void updateRegistration();

  eslapi::KUMOSimulation& simulation_;
  eslapi::KUMOBroker& broker_;
  uint64_t handle_ = 0;
  std::vector<Listener> listeners_;
  std::vector<const Channel*> selections_;  // that aren't released yet, by who made them
  bool isRegistered_ = false;
};

}  // namespace kumo
