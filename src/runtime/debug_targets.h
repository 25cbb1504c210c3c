// The debuggable instances of the platform, as the engine, debuggers and plug-ins find them.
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

/// Also answers for the simulation as a whole, which the component "kumoSimulation" offers. Its tables are
/// complete before the simulation starts; debuggers may then ask from any thread.
class DebugTargets final : public eslapi::KUMOSimulation, public eslapi::KUMOBroker {
 public:
  /// What debuggers get as a KUMOTargetInfo_t, which is large.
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
    eslapi::KUMO* debugView = nullptr;  // for everyone who looks at the target
    eslapi::KUMO* ownView = nullptr;    // the component's own, the same unless there is a front
    std::unique_ptr<eslapi::KUMO> front = nullptr;
    bool isOfPlatform = false;
    bool isFromOutside = false;  // the embedding program's
  };

  DebugTargets(std::string simulationName, std::function<void()> shutdown)
      : simulationName_(std::move(simulationName)), shutdown_(std::move(shutdown)) {
    registerAs<eslapi::KUMOSimulation>(registry, this);
    registerAs<eslapi::KUMOBroker>(registry, this);
  }

  /// Enters the instances of a platform that doesn't exist yet.
  void describe(const std::string& platformName, const std::vector<kt::DescribedInstance>& instances);
  /// Enters something beside the platform that debuggers can look at. False, after a warning, when its name
  /// is taken.
  bool add(Info info, eslapi::KUMO& debugView);
  // For the program that embeds the platform: targets of its own, which keep their view until they are taken
  // back. Neither is possible while debuggers are connected.
  void registerTarget(Info info, eslapi::KUMO& debugView);
  void unregisterTarget(const std::string& instance);
  /// Lets go of a target that is taken back.
  std::function<void(const Target&)> letGo;
  /// Makes what stands before a target's debug view, sees every call to it and passes them on, as a log does.
  /// Null for nothing. It must be set before attach().
  std::function<std::unique_ptr<eslapi::KUMO>(const std::string& instance, eslapi::KUMO& debugView)>
      makeFront;
  /// The platform exists: drops the instances without a debug view and numbers the others.
  void attach(const kt::KUMOMap& debugViews);
  /// Once nobody looks at the targets through what stands before them.
  void removeFronts();

  eslapi::KUMOTargetInfo_t record(const Info& info) const;

  std::span<const Target> all() const { return targets_; }

  // What these find has a debug view: nothing of a platform that doesn't exist.

  /// By the full instance name, or the name without the platform's.
  const Target* find(std::string_view instance) const;
  /// A target of the embedding program, by its name or a pattern.
  const Target* findOutside(const std::string& pattern) const;
  /// By the view that the component itself has.
  const Target* find(const eslapi::KUMO* ownView) const;
  std::vector<const Target*> processors() const;
  /// Who may have something to print: processors, and all that stands beside the platform.
  std::vector<const Target*> speakers() const;

  bool hasDebuggers() const;
  /// Tells everyone who wants to hear of the simulation as a whole; false when there is nobody.
  bool tell(const std::function<void(eslapi::KUMOSimulationCallback&)>& what);
  void forgetCallbacks();
  /// End the simulation when the last debugger leaves.
  std::atomic<bool> shutdownOnRelease = false;

  /// Where the interfaces for debuggers of the whole simulation are registered.
  eslapi::KUInterfaceRegistry registry{"scx::SimulationEngine::m_kumoSimulationInterfaceRegistry"};

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override;
  void Release(bool shutdown) override;
  void AddCallbackObject(eslapi::KUMOSimulationCallback* callback) override;
  void RemoveCallbackObject(eslapi::KUMOSimulationCallback* callback) override;
  eslapi::KUMOReturn_t GetTargetInfos(uint32_t startIndex, uint32_t desiredNumberOfTargetInfos,
                                      eslapi::KUMOTargetInfo_t* targetInfos,
                                      uint32_t* actualNumberOfTargetInfos) override;
  eslapi::KUMO* GetTarget(uint32_t id) override;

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
  void enter(Info info, eslapi::KUMO* debugView);
  template <class Condition>
  std::vector<const Target*> select(Condition condition) const;

  const std::string simulationName_;
  const std::function<void()> shutdown_;
  std::vector<Target> targets_;

  mutable std::mutex mutex_;  // guards what follows
  std::vector<eslapi::KUMOSimulationCallback*> callbacks_;
  uint32_t debuggers_ = 0;
};

}  // namespace scx
