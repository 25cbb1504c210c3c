#include "runtime/sorel_control.h"

#include <cmath>
#include <cstdio>
#include <sstream>
#include <thread>

#include "debug/sorel/components/adapter.h"
#include "foundations/numbers.h"
#include "foundations/tasks.h"
#include "runtime/report_handler.h"
#include "runtime/simulation_engine.h"

namespace scx {

using namespace sorel;

namespace {

std::string currentThreadId() {
  std::ostringstream text;
  text << std::this_thread::get_id();
  return text.str();
}

}  // namespace

SorelControl::SorelControl(SimulationEngine& engine) : engine_(engine) {
  instance_.properties["componentName"] = "scx::SimulationEngine";
  registerAs<kt::KUSorelInterface>(*engine_.getGlobalInterface(), this);
  registerAs<kt::KUSorelInterface>(engine_.targets().registry, this);
  time_.run = [this] { return engine_.controlTargets().run(), E_ok; };
  time_.stop = [this] { return engine_.controlTargets().stop(), E_ok; };
  time_.get = [this](SimulationTimeObject& time) {
    const auto& scheduler = engine_.scheduler();
    time = {kt::timeOfCaller(scheduler), static_cast<uint64_t>(std::llround(1 / scheduler.getTickPeriod())),
            engine_.controller().is_running()};
    return E_ok;
  };
  simulation_.requestShutdown = [this] { return engine_.requestShutdown(), E_ok; };
  simulation_.reset = [this](bool allowPartial) {
    if (!allowPartial) return E_full_reset_not_supported;
    if (engine_.controller().is_running()) return E_simulation_running;
    engine_.resetAgain();
    return E_ok;
  };
  simulation_.getInstantiationParameterInfo = [this] { return listParameters(); };
  simulation_.setInstantiationParameterValue = [this](auto& parameter) { return setParameter(parameter); };
  publishCheckpoint(engine_.targets().registry, "SIMULATIONENGINE", instance_,
                    [](bool saving, const std::string& reason) {
                      getReportHandler().warning(saving ? "save command failed" : "restore command failed",
                                                 "Simulation engine checkpoint did not %s correctly.\n%s",
                                                 saving ? "save" : "restore", reason.c_str());
                    });
  adoptCurrentThread();
  addThreadIds();
}

SorelControl::~SorelControl() { global_.announceShutdown(); }

/// Both ids are the same, because all requests of clients run on the simulation thread.
void SorelControl::addThreadIds() {
  auto& resources = instance_.get<SorelInstanceResource>();
  resources.beginResourceGroup(
      "Simulation",
      "Internal state of the simulation engine. This is mainly for debugging purposes and the interface may change any time.");
  const auto add = [&](const char* name, const char* description, std::function<std::string()> id) {
    auto& resource = resources.addResource("string", name, description);
    resource.info.rwMode = "r";
    resource.info.registerInfo.emplace();
    resource.read = [id = std::move(id)](auto&, ResourceReadResult& result) {
      result.strings.push_back(id());
      return E_ok;
    };
    resource.write = [](auto&, auto&) { return E_error_writing_read_only_resource; };
  };
  add("ThreadIdSimulation", "Thread id (as in std::this_thread::get_id() of the simulation thread.",
      [this] { return simulationThread_; });
  add("ThreadIdResourceRd",
      "Thread id (as in std::this_thread::get_id() of the thread which read this register. This should be identical to ThreadIdSimulation.",
      currentThreadId);
}

// ---- Server

uint16_t SorelControl::startServer(uint16_t minPort, uint16_t maxPort) {
  expectClients();
  uint16_t port = 0;
  try {
    port = instance_.call<uint16_t>(0, "tcpServer_start", {{"minPort", minPort}, {"maxPort", maxPort}});
  } catch (const SorelErrorException& error) {
    if (error.getCode() != E_server_already_running) {
      getReportHandler().error("start Sorel TCP server failed", "%s", error.what());
      return 0;
    }
    port = instance_.call<uint16_t>(0, "tcpServer_getPort");
  }
  if (kt::environmentNumber("SOREL_PRINT_PORT_NUMBER") != 0) {
    std::fflush(stdout);
    std::printf("Sorel server started listening to port %d\n", port);
    std::fflush(stdout);
  }
  return port;
}

void SorelControl::stopServer() {
  try {
    instance_.call(0, "tcpServer_stop");
  } catch (const SorelErrorException& error) {
    if (error.getCode() == E_server_not_running) return;
    getReportHandler().error("stop Sorel TCP server failed", "%s", error.what());
  }
}

// ---- The run

void SorelControl::announce(SimulationPhase phase) {
  simulation_.notifySimPhase(engine_.scheduler().getCurrentTime(), static_cast<uint32_t>(phase));
  if (phase == SimulationPhase::InstantiateLeave) simulation_.enterInstantiatedState();
}

SorelPluginFactory& SorelControl::openPlugin(const std::string& path) {
  expectClients();
  if (const auto known = plugins_.find(path); known != plugins_.end()) return *known->second;
  return *(plugins_[path] = std::make_unique<SorelPluginFactory>(instance_, path));
}

void SorelControl::publishComponents(const kt::KTTraceManager& traces) {
  traces_ = &traces;
  if (expectsClients_) expectClients();
}

void SorelControl::withdrawComponents() {
  components_.reset();
  traces_ = nullptr;
}

SorelConnectionInterface* SorelControl::getSorelConnection() {
  kt::TaskQueue::instance().run([this] { expectClients(); });
  return &global_;
}

void SorelControl::expectClients() {
  expectsClients_ = true;
  if (!traces_ || components_) return;
  // Not the engine's own interface: a plug-in may have put a wrapper in its place.
  auto& simulation =
      *kt::ComponentRegistry::obtain<eslapi::KUMOSimulation>(engine_.getGlobalInterface(), "kumoSimulation");
  components_ = std::make_unique<KUMOSorelAdapterManager>(global_, simulation, *traces_, engine_.scheduler());
}

void SorelControl::withdrawComponent(uint32_t targetId) {
  if (components_) components_->withdraw(targetId);
}

void SorelControl::adoptCurrentThread() { simulationThread_ = currentThreadId(); }

// ---- The parameters that the platform is built with

std::vector<ResourceInfo> SorelControl::listParameters() {
  std::vector<ResourceInfo> infos;
  for (const eslapi::KUMOParameterInfo_t& parameter : engine_.listParameterInformation()) {
    ResourceInfo& info = infos.emplace_back();
    info.name = parameter.name.str();
    info.description = parameter.description.str();
    ParameterInfo& details = info.parameterInfo.emplace();
    if (parameter.dataType == eslapi::KUMO_PARAM_STRING) {
      info.type = "string";
      details.defaultString = parameter.defaultString.str();
      continue;
    }
    const bool isBool = parameter.dataType == eslapi::KUMO_PARAM_BOOL;
    info.type = "numeric";
    info.bitWidth = isBool ? 1 : 64;
    if (isBool) info.enums = {{0u, "false", ""}, {1u, "true", ""}};
    details.defaultData = {static_cast<uint64_t>(parameter.defaultValue)};
    details.min = {isBool ? 0 : static_cast<uint64_t>(parameter.minValue)};
    details.max = {isBool ? 1 : static_cast<uint64_t>(parameter.maxValue)};
  }
  return infos;
}

int32_t SorelControl::setParameter(const InstantiationParameterValue& parameter) {
  std::string text;
  if (parameter.value.type() == SorelValue::Type::String) {
    text = parameter.value.toString();
  } else if (parameter.value.type() == SorelValue::Type::Array) {
    const Words words = SorelU64JsonReader(parameter.value.words()).readU64Array();
    if (words.size() != 1) return E_data_size_error;
    text = std::to_string(words[0]);
  } else {
    return E_type_mismatch;
  }
  return engine_.setParameter(parameter.name, text) ? E_ok : E_unsupported_argument_value;
}

}  // namespace scx
