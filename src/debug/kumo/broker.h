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
  explicit Broker(eslapi::KUMOBroker& broker) : broker_(broker) {}
  ~Broker() override;

  /// What a debugger wants to hear of the simulation, and by which handles it knows its own callback objects.
  struct Wishes {
    uint64_t errorHandle = 0;
    uint64_t simulationHandle = 0;
    std::array<bool, 3> events{};  // messages, the end, a violent end
  };
  /// Gives the handle of the simulation. The debugger counts as one more until it is released.
  uint64_t select(Channel& channel, const Wishes& wishes);
  /// The debugger wants to hear nothing more.
  void silence(const Channel& channel);
  /// The debugger has left, or does so with the wish to end the simulation.
  void release(const Channel& channel, bool shutdown);
  /// Null, and the handle 0, until somebody has selected it.
  eslapi::KUMOSimulation* simulation() const { return simulation_; }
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
  struct Selection {
    std::shared_ptr<Channel> channel;
    Wishes wishes;
    bool knowsOfEnd = false;
    bool isSilent = false;
  };
  using Arguments = std::function<void(PacketWriter&)>;

  static void tell(const Selection& selection, uint32_t callback, uint64_t handle,
                   const Arguments& arguments);

  eslapi::KUMOBroker& broker_;
  eslapi::KUMOSimulation* simulation_ = nullptr;
  uint64_t handle_ = 0;
  std::vector<Selection> selections_;
};

}  // namespace kumo
