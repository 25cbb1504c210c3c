// Fails at the place that the environment variable FAULT names.
#include <cstdlib>

#include "plugins/plugin.h"

namespace {

bool failsAt(const std::string& place) {
  const char* const fault = std::getenv("FAULT");
  return fault && fault == place;
}

/// An exception whose code is in this library.
struct Fault final : std::exception {
  explicit Fault(const std::string& place) : text("no luck at " + place) {}
  const char* what() const noexcept override { return text.c_str(); }
  std::string text;
};

void failAt(const std::string& place) {
  if (failsAt(place)) throw Fault(place);
}

struct Faulty final : kt::GenericPlugin {
  Faulty() { failAt("creation"); }
  void attachToSimulation() override {
    failAt("attachment");
    if (!eslapi::obtain<eslapi::KUMO>(&traces())) throw Fault("the platform's debug view");
    listen(failsAt("name") ? "exit_code" : "ArchMsg.Error.exit_code",
           {failsAt("field") ? "NOTHING" : "EXITCODE"}, [](int32_t) { failAt("event"); });
    for (const auto& [name, source] : traces().sourcesByName("ArchMsg.Error.exit_code"))
      unguarded.emplace_back(*source, kt::TraceSubscription::Fields{}, [] { failAt("unguarded event"); });
  }
  void simulationEnded() override {
    unguarded.clear();
    failAt("attachment");
    failAt("end");
  }
  /// With "end", it handles the last phase itself, and must still be told of the end.
  bool IsPhaseSupported(QTR::PluginPhase phase) override {
    return phase != QTR::PluginPhase::RegisterInstances || failsAt("end");
  }
  eslapi::KUMOReturn_t RegisterSimulationPhase(eslapi::KUInterface* simulation,
                                               QTR::PluginPhase phase) override {
    if (phase == QTR::PluginPhase::PluginsConnectToPlugins) failAt("connection");
    if (!simulation->ObtainInterface(kt::ComponentRegistry::name, failsAt("age") ? 9 : 0, nullptr))
      throw Fault("the registry of components");
    return eslapi::KUMO_STATUS_OK;
  }

  int64_t depth = 0;
  std::vector<kt::TraceSubscription> unguarded;
};

/// Offers only a later revision of the interfaces.
struct TooNew final : eslapi::KUInterface {
  eslapi::KUInterface* ObtainInterface(const char*, uint32_t, uint32_t*) override { return nullptr; }
};

}  // namespace

extern "C" eslapi::KUInterface* GetKUInterface() {
  failAt("entry");
  static TooNew tooNew;
  static kt::GenericPluginFactory<Faulty> factory{"FAULTY",
                                                  {{"depth", &Faulty::depth, 1, {1, 9}, "How deep"}}};
  if (failsAt("null")) return nullptr;
  if (failsAt("revision")) return &tooNew;
  return &factory;
}
