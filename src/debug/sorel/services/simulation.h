// The functions of the instance that controls the whole simulation: time, phases, parameters, checkpoints.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "debug/sorel/instantiation.h"
#include "debug/sorel/services/events.h"
#include "debug/sorel/services/resources.h"

namespace sorel {

/// Functions that an instance also offers on instance 0.
class GlobalFunctions {
 public:
  explicit GlobalFunctions(SorelInstance& instance) : instance_(instance) {}
  template <class Handler>
  void offer(const std::string& name, Handler handler);
  void withdraw(const std::string& name);

 private:
  SorelInstance& instance_;
};

/// Runs and stops simulated time. The owner implements the functions; each returns an error code.
class SorelInstanceSimulationTime final : public SorelAddOn {
 public:
  explicit SorelInstanceSimulationTime(SorelInstance& instance);

  std::function<int32_t()> run;
  std::function<int32_t()> stop;
  std::function<int32_t(SimulationTimeObject&)> get;

  enum Reason { Unknown, Stop, Breakpoint, EventCounterOverflow };
  /// Tells clients that time has started or stopped.
  void notifySimulationTimeEvent(Reason reason = Unknown);

 private:
  SorelEventSource& event_;
};

/// Starts, resets and ends the simulation, and reports its phases. The owner implements the functions; an
/// int32_t that they return is an error code.
class SorelInstanceSimulation final : public SorelAddOn {
 public:
  /// From this phase on, the simulation is regarded as instantiated.
  static constexpr uint32_t kInitialResetLeave = 11;

  explicit SorelInstanceSimulation(SorelInstance& instance);

  std::function<int32_t(bool allowPartial)> reset;
  std::function<int32_t()> requestShutdown;
  std::function<std::vector<ResourceInfo>()> getInstantiationParameterInfo;  // called once
  std::function<int32_t(const InstantiationParameterValue&)> setInstantiationParameterValue;

  void notifySimPhase(uint64_t time, uint32_t phase);
  /// Call this when the platform exists: its parameters can't be set any more, but it can be reset.
  void enterInstantiatedState();

 private:
  SorelValue listParameters(const SorelIncomingRequest& request);
  void setParameters(const SorelIncomingRequest& request);

  GlobalFunctions functions_;
  std::vector<SorelEventSource*> phases_;
  std::optional<std::vector<ResourceInfo>> parameters_;
  bool instantiated_ = false;
  Words waiting_;  // requests that are answered when the simulation is instantiated
};

/// Saves and restores the state of an instance.
class SorelInstanceCheckpoint final : public SorelAddOn {
 public:
  explicit SorelInstanceCheckpoint(SorelInstance& instance);

  std::function<int32_t(const std::string& directory)> save;
  std::function<int32_t(const std::string& directory)> restore;
};

}  // namespace sorel
