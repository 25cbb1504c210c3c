// How debuggers and plug-ins see the simulation as a whole: its debuggable instances, and its end.
#pragma once

#include <cstdint>

#include "components/view/records.h"
#include "framework/interfaces.h"

namespace eslapi {

class KUMO;
class KUMOSimulationFactory;  // would create simulations on demand; there is none

/// Gets the errors of a simulation that was created on demand.
class KUMOErrorCallback : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMOErrorCallback2";
  static constexpr uint32_t revision = 0;
  virtual void Error(uint32_t first, uint32_t second, uint32_t third, const char* message) = 0;
};

/// Gets events that concern the whole simulation. It may add and remove itself during such a call.
class KUMOSimulationCallback : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMOSimulationCallback2";
  static constexpr uint32_t revision = 0;
  virtual void simMessage(const char* text) = 0;
  virtual void simShutdown() = 0;
  virtual void simKilled() = 0;
};

/// The running simulation. Its component "kumoSimulation" in the component registry offers this interface.
class KUMOSimulation : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMOSimulation2";
  static constexpr uint32_t revision = 0;
  /// Call this when a debugger leaves. The simulation ends if `shutdown` is true, or if this was the last
  /// debugger and the user wants it to end then.
  virtual void Release(bool shutdown) = 0;
  virtual void AddCallbackObject(KUMOSimulationCallback* callback) = 0;
  virtual void RemoveCallbackObject(KUMOSimulationCallback* callback) = 0;
  /// Copies descriptions of instances, in the order of their ids.
  virtual KUMOReturn_t GetTargetInfos(uint32_t startIndex, uint32_t desiredNumberOfTargetInfos,
                                      KUMOTargetInfo_t* targetInfos, uint32_t* actualNumberOfTargetInfos) = 0;
  /// The debug view of an instance, or null.
  virtual KUMO* GetTarget(uint32_t id) = 0;
};

/// Lets a debugger select the simulation. There is only one, with the id 0.
class KUMOBroker : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMOBroker2";
  static constexpr uint32_t revision = 0;
  virtual void Release() = 0;
  virtual KUMOReturn_t GetSimulationFactories(uint32_t startIndex, uint32_t desiredNumberOfFactories,
                                              uint32_t* actualNumberOfFactories,
                                              KUMOSimulationFactory** factories) = 0;
  virtual KUMOReturn_t GetSimulationInfos(uint32_t startIndex, uint32_t desiredNumberOfSimulations,
                                          KUMOSimulationInfo_t* simulationInfos,
                                          uint32_t* actualNumberOfSimulations) = 0;
  /// The simulation is already running, so it doesn't use the error callback.
  virtual KUMOSimulation* SelectSimulation(uint32_t simulationId, KUMOErrorCallback* errorCallback,
                                           KUMOSimulationCallback* callback) = 0;
};

}  // namespace eslapi
