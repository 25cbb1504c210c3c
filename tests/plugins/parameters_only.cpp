// A plug-in that implements the interfaces itself: it has no debug view, only a parameter, and refuses odd
// values for it.
#include <iostream>

#include "plugins/plugin_interfaces.h"

namespace {

using namespace eslapi;

struct Volume final : QTR::v0::PluginInstance, QTR::v0::ParameterInterface {
  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override {
    return answerAs<QTR::v0::PluginInstance, QTR::v0::ParameterInterface>(this, name, minRevision,
                                                                          actualRevision);
  }
  KUMOReturn_t RegisterSimulation(KUInterface*) override { return KUMO_STATUS_OK; }
  void Release() override { std::cout << "Volume " << volume << std::endl; }
  const char* GetName() override { return "volume"; }

  KUMOReturn_t KUMOGetParameters(uint32_t start, uint32_t desired, uint32_t* actual,
                                 KUMOParameterInfo_t* infos) override {
    *actual = start == 0 && desired > 0;
    return *actual ? KUMOGetParameterInfo("volume", infos) : KUMO_STATUS_OK;
  }
  KUMOReturn_t KUMOGetParameterInfo(const char*, KUMOParameterInfo_t* info) override {
    *info = {.name = "volume", .dataType = KUMO_PARAM_INT, .isRunTime = 1, .maxValue = 10};
    return KUMO_STATUS_OK;
  }
  KUMOReturn_t KUMOGetParameterValues(uint32_t count, uint32_t* actual, KUMOParameterValue_t* out) override {
    for (*actual = 0; *actual < count; ++*actual) out[*actual].intValue = volume;
    return KUMO_STATUS_OK;
  }
  KUMOReturn_t KUMOSetParameters(uint32_t, KUMOParameterValue_t* values,
                                 KUMOFactoryErrorMessage_t*) override {
    if (values->intValue % 2) return KUMO_STATUS_PermissionDenied;
    volume = values->intValue;
    return KUMO_STATUS_OK;
  }

  int64_t volume = 4;
};

struct Factory final : QTR::v0::PluginFactory {
  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override {
    return answerAs<QTR::v0::PluginFactory>(this, name, minRevision, actualRevision);
  }
  uint32_t GetNumberOfParameters() override { return parameters; }
  KUMOReturn_t GetParameterInfos(KUMOParameterInfo_t* infos) override {
    *infos = {.name = "loud", .dataType = KUMO_PARAM_BOOL, .maxValue = 1};
    return KUMO_STATUS_OK;
  }
  KUInterface* Instantiate(const char* name, uint32_t count, const KUMOParameterValue_t* values) override {
    static Volume volume;
    std::cout << name << " " << values->intValue << std::endl;
    return count == 1 && values->intValue < 9 ? static_cast<QTR::v0::PluginInstance*>(&volume) : nullptr;
  }
  void Release() override {}

  uint32_t parameters = 0;
};

}  // namespace

extern "C" KUInterface* GetKUInterface() {
  static Factory factory;
  ++factory.parameters;  // as in plug-ins that add them to a list here
  return &factory;
}
