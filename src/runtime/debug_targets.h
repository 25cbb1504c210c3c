// The instances that can be debugged: the engine, debuggers and plug-ins find them here.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "components/component_type.h"
#include "components/view/interface.h"
#include "components/view/simulation.h"

namespace scx {

/// Also provides the interfaces for debugging the simulation as a whole, as the component "kumoSimulation".
/// The list is complete before the simulation starts; debuggers can then read it from any thread.
class DebugTargets final : public eslapi::KUMOSimulation, public eslapi::KUMOBroker {
 public:
  /// The data of a KUMOTargetInfo_t, which would need much more memory.
  struct Info {
    std::string instanceName;
    std::string targetName;
    std::string componentType;
    std::string version = {};
    std::string description = {};
    uint32_t numberOfParameters = 0;
    bool executesSoftware = false;
    uint32_t id = 0;
  };
  struct Target {
    Info info;
    eslapi::KUMO* debugView = nullptr;  // what debuggers, plug-ins and the engine use
    eslapi::KUMO* ownView = nullptr;    // the component's own, which is the same unless there is a wrapper
    std::unique_ptr<eslapi::KUMO> wrapper = nullptr;
    bool isOfPlatform = false;
    bool isExternal = false;  // registered by the program that embeds the platform
  };

  DebugTargets(std::string simulationName, std::function<void()> shutdown)
      : simulationName_(std::move(simulationName)), shutdown_(std::move(shutdown)) {
    registerAs<eslapi::KUMOSimulation>(registry, this);
    registerAs<eslapi::KUMOBroker>(registry, this);
  }

  /// Adds the instances of a platform that hasn't been built yet.
  void addPlatform(const std::string& platformName, const std::vector<kt::DescribedInstance>& instances);
  /// Adds a target that isn't part of the platform. If its name is taken, warns and returns false.
  bool add(Info info, eslapi::KUMO& debugView);
  // For the program that embeds the platform: these add and remove targets of its own. A target's debug view
  // must exist until the target is removed. Neither function may be called while debuggers are connected.
  void registerTarget(Info info, eslapi::KUMO& debugView);
  void unregisterTarget(const std::string& instance);
  /// Called before a target is removed, so that nobody uses it any more.
  std::function<void(const Target&)> beforeRemoval;
  /// Creates the wrapper of a target: a debug view that receives every call first and passes it on, for
  /// example to log it. Returns null for targets without one. Must be set before attach().
  std::function<std::unique_ptr<eslapi::KUMO>(const std::string& instance, eslapi::KUMO& debugView)>
      makeWrapper;
  /// Call this when the platform is built. Removes instances without a debug view, and numbers the others.
  void attach(const kt::KUMOMap& debugViews);
  /// Call this when nobody uses the wrappers any more.
  void removeWrappers();

  eslapi::KUMOTargetInfo_t record(const Info& info) const;

  std::span<const Target> all() const { return targets_; }

  // These only find targets with a debug view. Before the platform is built, its instances have none.

  /// Finds a target by its instance name, with or without the platform's name.
  const Target* find(std::string_view instance) const;
  /// Finds a target of the embedding program by its name or a pattern.
  const Target* findExternal(const std::string& pattern) const;
  /// Finds a target by the component's own view.
  const Target* find(const eslapi::KUMO* ownView) const;
  std::vector<const Target*> processors() const;
  /// The targets that may print something: processors, and all targets outside the platform.
  std::vector<const Target*> printingTargets() const;

  bool hasDebuggers() const;
  /// Runs `call` for every callback object that debuggers have added. Returns false if there is none.
  bool notify(const std::function<void(eslapi::KUMOSimulationCallback&)>& call);
  void removeCallbacks();
  /// Whether the simulation ends when the last debugger leaves.
  std::atomic<bool> shutdownOnRelease = false;

  /// The interfaces for debugging the simulation as a whole.
  eslapi::KUInterfaceRegistry registry{"scx::SimulationEngine::m_kumoSimulationInterfaceRegistry"};

  // KUMOSimulation
  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override;
  void Release(bool shutdown) override;
  void AddCallbackObject(eslapi::KUMOSimulationCallback* callback) override;
  void RemoveCallbackObject(eslapi::KUMOSimulationCallback* callback) override;
  eslapi::KUMOReturn_t GetTargetInfos(uint32_t startIndex, uint32_t desiredNumberOfTargetInfos,
                                      eslapi::KUMOTargetInfo_t* targetInfos,
                                      uint32_t* actualNumberOfTargetInfos) override;
  eslapi::KUMO* GetTarget(uint32_t id) override;

  // KUMOBroker, through which debuggers find the simulation
  void Release() override;
  eslapi::KUMOReturn_t GetSimulationFactories(uint32_t startIndex, uint32_t desiredNumberOfFactories,
                                              uint32_t* actualNumberOfFactories,
                                              eslapi::KUMOSimulationFactory** factories) override;
  eslapi::KUMOReturn_t GetSimulationInfos(uint32_t startIndex, uint32_t desiredNumberOfSimulations,
                                          eslapi::KUMOSimulationInfo_t* simulationInfos,
                                          uint32_t* actualNumberOfSimulations) override;
  eslapi::KUMOSimulation* SelectSimulation(uint32_t simulationId, eslapi::KUMOErrorCallback* errorCallback,
                                           eslapi::KUMOSimulationCallback* callback) override;

 private:
  void append(Info info, eslapi::KUMO* debugView);
  template <class Condition>
  std::vector<const Target*> select(Condition condition) const;

  const std::string simulationName_;
  const std::function<void()> shutdown_;
  std::vector<Target> targets_;

  mutable std::mutex mutex_;  // guards the members below
  std::vector<eslapi::KUMOSimulationCallback*> callbacks_;
  uint32_t debuggers_ = 0;
};

}  // namespace scx
