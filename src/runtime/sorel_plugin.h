// Lets the plug-in manager use plug-ins that speak Sorel like all others.
#pragma once

#include <string>
#include <vector>

#include "debug/sorel/instance.h"
#include "debug/sorel/services/resources.h"
#include "plugins/plugin_interfaces.h"

namespace scx {

/// The factory of a library. It uses those Sorel instances of the library that can create plug-ins.
class SorelPluginFactory final : public QTR::v1::PluginFactory {
 public:
  /// Loads the library through the engine's instance. Throws if that fails.
  SorelPluginFactory(sorel::SorelInstance& engine, const std::string& path);

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<QTR::v1::PluginFactory>(this, name, minRevision, actualRevision);
  }
  const char* GetType() override { return ""; }
  uint32_t GetNumberOfParameters() override { return parameters_.size(); }
  eslapi::KUMOReturn_t GetParameterInfos(eslapi::KUMOParameterInfo_t* infos) override;
  eslapi::KUInterface* Instantiate(const char* instanceName, uint32_t count,
                                   const eslapi::KUMOParameterValue_t* values) override;
  void Release() override {}

 private:
  /// An empty instance: Sorel plug-ins find the simulation, and learn about its end, through Sorel.
  struct Instance final : QTR::v0::PluginInstance {
    eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                         uint32_t* actualRevision) override {
      return eslapi::answerAs<QTR::v0::PluginInstance>(this, name, minRevision, actualRevision);
    }
    eslapi::KUMOReturn_t RegisterSimulation(eslapi::KUInterface*) override { return eslapi::KUMO_STATUS_OK; }
    void Release() override {}
    const char* GetName() override { return ""; }
  };

  sorel::SorelInstance& engine_;
  std::vector<uint64_t> factories_;  // the ids of the instances that can create plug-ins
  std::vector<sorel::ResourceInfo> parameters_;
  Instance instance_;
};

}  // namespace scx
