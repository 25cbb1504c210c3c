// The engine's part of the Sorel interface: one instance through which clients control the simulation, and an
// instance for each component.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "components/view/interface.h"
#include "debug/sorel/global_instance.h"
#include "debug/sorel/services/simulation.h"
#include "debug/sorel/simulation_access.h"
#include "runtime/sorel_plugin.h"

namespace kt {
class KTTraceManager;
}

namespace sorel {
class KUMOSorelAdapterManager;
}

namespace scx {

class SimulationEngine;
enum class SimulationPhase : uint32_t;

class SorelControl final : public kt::KUSorelInterface {
 public:
  explicit SorelControl(SimulationEngine& engine);
  ~SorelControl() override;

  void setLogLevel(unsigned level) { global_.setLogLevel(level); }
  /// Returns the server's port; after an error, reports it and returns 0. If the server is already running,
  /// this only prints its port, if the user wants to see it.
  uint16_t startServer(uint16_t minPort, uint16_t maxPort);
  void stopServer();

  void announce(SimulationPhase phase);
  /// Tells clients when simulated time starts or stops, but not about the pause before the first step.
  void timeChanged(bool isRunning) {
    if (std::exchange(isRunning_, isRunning) != isRunning) time_.notifySimulationTimeEvent();
  }

  /// The factory of a plug-in that uses Sorel. Throws if its library can't be loaded.
  SorelPluginFactory& openPlugin(const std::string& path);

  /// Creates an instance for each component, as soon as there is a server or a plug-in that can use it.
  void publishComponents(const kt::KTTraceManager& traces);
  void withdrawComponents();
  void withdrawComponent(uint32_t targetId);
  /// Call this on the thread that runs the simulation from now on.
  void adoptCurrentThread();

 private:
  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<kt::KUSorelInterface>(this, name, minRevision, actualRevision);
  }
  sorel::SorelConnectionInterface* getSorelConnection() override;
  /// From now on, there may be clients. Creates the components' instances, or lets publishComponents() do so.
  void expectClients();
  std::vector<sorel::ResourceInfo> listParameters();
  int32_t setParameter(const sorel::InstantiationParameterValue& parameter);
  void addThreadIds();

  SimulationEngine& engine_;
  sorel::SorelGlobalInstance global_;
  sorel::SorelInstance instance_{&global_, "framework.SimulationEngine"};
  sorel::SorelInstanceSimulationTime& time_ = instance_.get<sorel::SorelInstanceSimulationTime>();
  sorel::SorelInstanceSimulation& simulation_ = instance_.get<sorel::SorelInstanceSimulation>();
  bool isRunning_ = false;
  std::string simulationThread_;  // its id, as clients read it
  bool expectsClients_ = false;
  const kt::KTTraceManager* traces_ = nullptr;  // null unless the components are published
  std::unique_ptr<sorel::KUMOSorelAdapterManager> components_;
  std::map<std::string, std::unique_ptr<SorelPluginFactory>> plugins_;
};

}  // namespace scx
