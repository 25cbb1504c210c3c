// The interfaces between the program and a plug-in library. The library exports `GetKUInterface`, which takes
// no arguments and returns a factory. plugins/plugin.h implements all of this for authors.
#pragma once

#include <cstdint>
#include <span>

#include "components/view/records.h"
#include "framework/interfaces.h"

namespace QTR {

/// The phases that plug-ins are told about, in this order.
enum class PluginPhase : uint32_t {
  InitialPluginLoadingComplete = 0,  // all plug-ins exist, the platform doesn't
  PluginsConnectToPlugins = 1,
  RegisterInstances = 8,  // the platform exists: its components and their trace sources can be found
};

namespace v0 {

/// Describes the parameters of a plug-in and creates its instances.
class PluginFactory : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "PluginFactory0";
  static constexpr uint32_t revision = 0;

  virtual uint32_t GetNumberOfParameters() = 0;
  /// Fills as many records as there are parameters.
  virtual eslapi::KUMOReturn_t GetParameterInfos(eslapi::KUMOParameterInfo_t* infos) = 0;
  /// Returns a PluginInstance, or null. Each value belongs to the parameter with the same id.
  virtual eslapi::KUInterface* Instantiate(const char* instanceName, uint32_t count,
                                           const eslapi::KUMOParameterValue_t* values) = 0;
  virtual void Release() = 0;
};

class PluginInstance : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "PluginInstance0";
  static constexpr uint32_t revision = 0;

  /// Called in the last phase. `simulation` provides "kt.ComponentRegistry" and "SystemTraceInterface1".
  virtual eslapi::KUMOReturn_t RegisterSimulation(eslapi::KUInterface* simulation) = 0;
  /// Called when the run is over. The plug-in must destroy itself.
  virtual void Release() = 0;
  virtual const char* GetName() = 0;
};

/// For plug-ins without a complete debug view: offers parameters that debuggers can read and change. The
/// operations are those of eslapi::KUMO.
class ParameterInterface : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "ParameterInterface0";
  static constexpr uint32_t revision = 0;

  virtual eslapi::KUMOReturn_t KUMOGetParameters(uint32_t startIndex, uint32_t desiredNumOfParams,
                                                 uint32_t* actualNumOfParams,
                                                 eslapi::KUMOParameterInfo_t* params) = 0;
  virtual eslapi::KUMOReturn_t KUMOGetParameterInfo(const char* parameterName,
                                                    eslapi::KUMOParameterInfo_t* param) = 0;
  virtual eslapi::KUMOReturn_t KUMOGetParameterValues(uint32_t parameterCount,
                                                      uint32_t* actualNumOfParamsRead,
                                                      eslapi::KUMOParameterValue_t* paramValuesOut) = 0;
  virtual eslapi::KUMOReturn_t KUMOSetParameters(uint32_t parameterCount,
                                                 eslapi::KUMOParameterValue_t* parameters,
                                                 eslapi::KUMOFactoryErrorMessage_t* error) = 0;
};

}  // namespace v0

namespace v1 {

class PluginFactory : public v0::PluginFactory {
 public:
  static constexpr uint32_t revision = 1;
  /// What the names of its instances and their parameters start with.
  virtual const char* GetType() { return "TRACE"; }
};

class PluginInstance : public v0::PluginInstance {
 public:
  static constexpr uint32_t revision = 1;
  /// Called instead of RegisterSimulation, for the phases that the plug-in supports.
  virtual eslapi::KUMOReturn_t RegisterSimulationPhase(eslapi::KUInterface* /*simulation*/,
                                                       PluginPhase /*phase*/) {
    return eslapi::KUMO_STATUS_OK;
  }
  virtual bool IsPhaseSupported(PluginPhase phase) {
    return phase == PluginPhase::InitialPluginLoadingComplete;
  }
  /// Gets the list of all phases, before the first one.
  virtual eslapi::KUMOReturn_t SetSimulationPhases(std::span<const PluginPhase> /*phases*/) {
    return eslapi::KUMO_STATUS_OK;
  }
};

}  // namespace v1
}  // namespace QTR
