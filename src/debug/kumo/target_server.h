// The debuggers of one target. The target sees them as one callback object, which asks for all events that
// any of them wants.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "components/view/interface.h"
#include "debug/kumo/channel.h"
#include "foundations/listeners.h"

namespace kumo {

class Broker;

/// The events that a debugger wants, by eslapi::KUMOCallbackId.
using Events = std::array<bool, eslapi::KUMO_CB_Count>;

/// Only the simulation thread may use this class.
class TargetServer final : public eslapi::KUMOCallbackObj, public eslapi::KUMOProfilingCallbacks {
 public:
  /// Without a target, this serves the simulation as a whole. `target` is then a dummy that supports nothing.
  TargetServer(eslapi::KUMO* target, Broker& broker);
  ~TargetServer() override;

  eslapi::KUMO& target;
  Broker& broker;
  uint32_t latestVersion = kFirstVersion;  // the last that a debugger has announced

  bool servesSimulation() const { return servesSimulation_; }
  bool acceptsCallbacks() const { return isRegistered_; }
  /// From now on, the channel's debugger gets these events, once for each call of this function.
  void subscribe(Channel& channel, Events events);
  void unsubscribe(const Channel& channel);
  /// The debugger offers to provide the program's input.
  void acceptInput(Channel& channel, const std::string& name);
  /// The user has typed something in one of the debuggers.
  void inputIsReady() { isInputReady_ = true; }

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override;
  uint32_t appliOpen(const char* fileName, const char* mode) override;
  void appliInput(uint32_t streamId, uint32_t count, uint32_t* actualCount, char* buffer) override;
  void appliOutput(uint32_t streamId, uint32_t count, uint32_t* actualCount, const char* buffer) override;
  uint32_t appliClose(uint32_t streamId) override;
  void doString(const char* text) override;
  void modeChange(uint32_t newMode, uint32_t bptNumber) override;
  void reset(uint32_t resetLevel) override;
  void cycleTick() override;
  /// Tells the debuggers that the target no longer exists, and disconnects them.
  void killInterface() override;
  uint32_t bypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                  char* response) override;
  uint32_t lookupSymbol(uint32_t symbolLength, const char* symbol, uint32_t maxResponseLength,
                        char* response) override;
  void refresh(uint32_t refreshReason) override;
  void profileResourceAccess(const char* resource, uint32_t value) override;
  void profileRegisterHazard(const eslapi::KUMORegisterHazard_t& hazard) override;

 private:
  struct Subscriber {
    std::shared_ptr<Channel> channel;
    Events events;
    uint32_t version;  // the one announced when the debugger subscribed
    std::string name = "Debugger";
    std::map<uint32_t, std::string> unread = {};  // input that the program hasn't read yet, by stream
    bool hasLeft = false;
  };
  using Arguments = std::function<void(PacketWriter&)>;

  /// Sends a callback to all debuggers that want this event. Both have the same number.
  void notify(eslapi::KUMOCallbackId event, const Arguments& arguments);
  void tellProfilers(uint32_t callback, const Arguments& arguments);
  /// Asks one debugger, and lets `result` read the answer. Returns false if that is missing or too short.
  bool ask(Subscriber& subscriber, eslapi::KUMOCallbackId event, const Arguments& arguments,
           const std::function<void(PacketReader&)>& result);
  std::string fetchInput(Subscriber& subscriber, uint32_t streamId, uint32_t count);
  void updateRegistration();

  kt::Listeners<std::shared_ptr<Subscriber>> subscribers_;
  const bool servesSimulation_;
  bool isRegistered_ = false;
  bool isInputReady_ = false;
};

}  // namespace kumo
