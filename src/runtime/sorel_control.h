// The engine's part in the Sorel interface: clients control the simulation through its own instance, and find
// every component as another one.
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
  /// Both report what goes wrong. Starting answers the server's port, or 0. A running server only prints its
  /// port, if the user wants to see it.
  uint16_t startServer(uint16_t minPort, uint16_t maxPort);
  void stopServer();

  void announce(SimulationPhase phase);
  /// Tells clients when time starts or stops. The pause before the first step is neither.
  void timeChanged(bool isRunning) {
    if (std::exchange(isRunning_, isRunning) != isRunning) time_.notifySimulationTimeEvent();
  }

  /// The factory of a plug-in that speaks Sorel. Throws when its library can't be loaded.
  SorelPluginFactory& openPlugin(const std::string& path);

  /// Each component becomes an instance as soon as there is anybody to see it: a server, a plug-in.
  void publishComponents(const kt::KTTraceManager& traces);
  void withdrawComponents();
  void withdrawComponent(const eslapi::KUMO& debugView);
  /// The simulation runs on the calling thread from now on.
  void followThread();

 private:
  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<kt::KUSorelInterface>(this, name, minRevision, actualRevision);
  }
  sorel::SorelConnectionInterface* getSorelConnection() override;
  void expectCallers();
  std::vector<sorel::ResourceInfo> listParameters();
  int32_t setParameter(const sorel::InstantiationParameterValue& parameter);
  void addThreadIds();

  SimulationEngine& engine_;
  sorel::SorelGlobalInstance global_;
  sorel::SorelInstance instance_{&global_, "framework.SimulationEngine"};
  sorel::SorelInstanceSimulationTime& time_ = instance_.get<sorel::SorelInstanceSimulationTime>();
  sorel::SorelInstanceSimulation& simulation_ = instance_.get<sorel::SorelInstanceSimulation>();
  bool isRunning_ = false;
  std::string simulationThread_;  // as clients read it
  bool expectsCallers_ = false;
  const kt::KTTraceManager* traces_ = nullptr;  // while components are to be seen
  std::unique_ptr<sorel::KUMOSorelAdapterManager> components_;
  std::map<std::string, std::unique_ptr<SorelPluginFactory>> plugins_;
};

}  // namespace scx
