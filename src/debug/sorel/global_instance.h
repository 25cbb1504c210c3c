// The hub of the Sorel interface: it knows every instance, passes messages between them, and offers the
// functions that concern all of them. Its own instance is "framework.GlobalInstance", with the id 0.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "debug/sorel/instance.h"
#include "debug/sorel/services/events.h"

namespace sorel {

class SorelPlugin;
class SorelServiceClient;
class SorelTcpServer;

class SorelGlobalInstance final : public SorelConnectionInterface {
 public:
  SorelGlobalInstance();
  ~SorelGlobalInstance() override;

  /// How messages are printed: 0 not at all, 1 in short, 2 as JSON, 3 as indented JSON, 4 also as words.
  void setLogLevel(uint64_t level) { logLevel_ = level; }

  /// Sends the shutdown events. Call it while the engine's instance still exists, which gives their time.
  void announceShutdown();

  /// Passes a message on to the instance that it is addressed to.
  void sorelHandleMessage(WordSpan message) override;

  uint64_t registerChannel(std::shared_ptr<SorelInterface> channel) override {
    return registerChannel(std::move(channel), {});
  }
  uint64_t registerChannel(std::shared_ptr<SorelInterface> channel, std::string pluginPath);
  void unregisterChannel(uint64_t channelId) override;
  InstanceInfo registerInstance(std::string name, uint64_t channelId, bool uniquify) override;
  uint64_t channelOf(uint64_t instId) const override {
    return instId < instances_.size() ? instances_[instId].channelId : kNone;
  }
  SorelInstance* findLocal(uint64_t instId) const override {
    return isRegistered(instId) ? channels_[channelOf(instId)].interface->localInstance() : nullptr;
  }
  bool whenRemoved(uint64_t instId, std::function<void()> tell) override;

 private:
  struct InstanceEntry {  // its index is the instance's id
    std::string instName;
    uint64_t channelId = kNone;  // if the entry is free
    std::string pluginPath;      // of the plug-in that registered it
    std::vector<std::function<void()>> onRemoved;
  };
  struct Channel {  // its index is the channel's id
    std::shared_ptr<SorelInterface> interface;
    std::string pluginPath;  // moves on to the plug-in's first instance
    std::vector<uint64_t> instIds = {};
  };

  void registerFunctions();
  SorelInstance::Answer registerInstance(const SorelIncomingRequest& request);
  SorelInstance::Answer unregisterInstance(const SorelIncomingRequest& request);
  void unregisterInstance(uint64_t instId);
  template <class Selection>
  std::vector<InstanceInfo> listInstances(Selection selection) const;
  SorelValue startServer(const SorelIncomingRequest& request);
  SorelValue loadPlugin(const SorelIncomingRequest& request);
  SorelValueMap getStateAll();
  void setStateAll(const SorelIncomingRequest& request);

  bool isRegistered(uint64_t instId) const { return channelOf(instId) != kNone; }
  uint64_t simulationTime();
  void fireRegistryChanged(const char* event, uint64_t instId, const std::string& name);
  std::string instanceName(uint64_t instId) const;
  void logMessage(WordSpan message) const;
  std::string formatMessage(WordSpan message) const;

  uint64_t logLevel_;
  std::map<uint64_t, int> nesting_;  // how many messages are being handled, by caller or receiver
  std::vector<InstanceEntry> instances_;
  std::map<std::string, uint64_t> instIds_;  // by name
  std::deque<uint64_t> freeInstIds_;         // the one that has been free longest is first
  std::vector<Channel> channels_;
  std::vector<uint64_t> freeChannelIds_;
  std::unique_ptr<SorelInstance> instance_;
  SorelEventSource* registryChanged_ = nullptr;
  SorelEventSource* shutdownEnter_ = nullptr;
  SorelEventSource* shutdownLeave_ = nullptr;
  std::map<std::string, std::unique_ptr<SorelPlugin>> plugins_;
  std::unique_ptr<SorelTcpServer> tcpServer_;
  std::unique_ptr<SorelServiceClient> serviceClient_;
};

}  // namespace sorel
