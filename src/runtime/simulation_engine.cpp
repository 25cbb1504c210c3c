#include "runtime/simulation_engine.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <tuple>

#include "debug/kumo/call_log.h"
#include "framework/file_descriptor.h"
#include "framework/numbers.h"
#include "framework/tasks.h"
#include "framework/text.h"
#include "framework/version.h"
#include "plugins/built_in.h"
#include "runtime/checkpoints.h"
#include "runtime/configuration_file.h"
#include "runtime/exported_subsystem.h"
#include "runtime/kumo_plugin.h"
#include "runtime/listings.h"
#include "runtime/processor_commands.h"
#include "runtime/report_handler.h"
#include "runtime/sorel_control.h"

namespace scx {
namespace {

constexpr const char* kTitle = "SimulationEngine";

std::unique_ptr<SimulationEngine> theEngine;

/// Prints what target programs say through the debug interface.
class TargetConsole final : public eslapi::KUMOCallbackObj {
  void doString(const char* text) override {
    if (text) std::cout << text << std::flush;
  }
};

template <typename... Arguments>
void trace(const char* format, Arguments... arguments) {
  auto& report = getReportHandler();
  if (report.verbosity() >= scx_report_handler::kTrace)
    report.info_at(scx_report_handler::kTrace, kTitle, "%s", kt::formatText(format, arguments...).c_str());
}

}  // namespace

SimulationEngine& getSimulationEngine() {
  if (theEngine) return *theEngine;
  std::fputs("Fatal: simulation not properly initialized: did you forget to call scx_initialize()?\n",
             stderr);
  std::exit(1);
}

void SimulationEngine::create(const std::string& name, scx_simcontrol_if& controller) {
  if (!theEngine) theEngine.reset(new SimulationEngine(name, controller));
}

void SimulationEngine::destroy() { theEngine.reset(); }

SimulationEngine::SimulationEngine(const std::string& name, scx_simcontrol_if& controller)
    : controller_(controller),
      targets_(name, [this] { requestShutdown(); }),
      checkpoint_(makeEngineCheckpoint(controller.get_scheduler())),
      ports_(name) {
  registerAs(targets_.registry, checkpoint_.get());
  trace("SimulationEngine('%s')", name.c_str());
  registerAs<kt::ComponentRegistry>(interfaces_, &components_);
  components_.registerComponent("scheduler", &controller.get_scheduler());
  components_.registerComponent("kumoSimulation", &targets_.registry);
  components_.registerComponent("qtrRegistry", &traceInterfaces_);
  bindPorts();
  enableLogging(false);
  controller.add_callback(*this);
  sorel_ = std::make_unique<SorelControl>(*this);
  plugins.builtIn = kt::builtInPlugins();
  plugins.builtIn[kKUMOServerFactory] = &kumoServerFactory();
  plugins.openSorelPlugin = [this](const std::string& path) -> auto& { return sorel_->openPlugin(path); };
  for (const char* variable : {"SOREL_START_SERVER", "SOREL_ALLOW_REMOTE_CONNECTION"}) {
    const char* value = std::getenv(variable);
    if (!value) continue;
    if (kt::stringToBool(value)) startSorelServer();
    break;
  }
}

SimulationEngine::~SimulationEngine() {
  end();
  trace("~SimulationEngine()");
}

void SimulationEngine::bindPorts() {
  using namespace eslapi;
  kumoExec_.run.addBinding([this] {
    controller_.run();
    return KUMO_STATUS_OK;
  });
  kumoExec_.stop.addBinding([this] {
    controller_.stop();
    return KUMO_STATUS_OK;
  });
  kumoExec_.stepCycle.addBinding([](uint64_t) { return KUMO_STATUS_CmdNotSupported; });
  kumoExec_.reset.addBinding([this](uint32_t level) {
    if (level != 0) return KUMO_STATUS_IllegalArgument;
    if (controller_.is_running() || ended_ || shutdownRequested_) return KUMO_STATUS_TargetBusy;
    kt::TaskQueue::instance().post([this] { resetAgain(); }, this);
    return KUMO_STATUS_OK;
  });
  kumoExec_.getSystemProperty.addBinding([](const std::string&) { return std::string(); });
  kumoExec_.getTargetInfo.addBinding([this](KUMO* debugView, KUMOTargetInfo_t* info) {
    const auto* target = debugView && info ? targets_.find(debugView) : nullptr;
    if (!target) return KUMO_STATUS_IllegalArgument;
    *info = targets_.record(target->info);
    return KUMO_STATUS_OK;
  });
  kumoExec_.getExecMode.addBinding(
      [this] { return controller_.is_running() ? KUMO_EXECMODE_Run : KUMO_EXECMODE_Stop; });

  simExec_.stop.addBinding([this] { controller_.stop(); });
  simExec_.stopAndFatalError.addBinding([this](const std::string& message) {
    controller_.stop();
    getReportHandler().fatal(getName().c_str(), "%s", message.c_str());
  });
  simExec_.simShutdown.addBinding([this] { simShutdown(); });
  simExec_.simMessage.addBinding([this](const char* text) {
    if (!targets_.tell([&](KUMOSimulationCallback& callback) { callback.simMessage(text); }))
      std::cout << std::endl << text << std::endl;
  });
  simExec_.simKilled.addBinding([this] {
    targets_.tell([](KUMOSimulationCallback& callback) { callback.simKilled(); });
    targets_.forgetCallbacks();
    requestShutdown();
  });
  simExec_.getGlobalInterface.addBinding([this]() -> KUInterface* { return &interfaces_; });

  ports_.publishPeerPort("kumoExec", kumoExec_);
  ports_.publishPeerPort("simExec", simExec_);
}

void SimulationEngine::registerSubsystem(ExportedVirtualSubsystem& platform) {
  trace("registerSubsystem(): evsPtr->getName()='%s'", platform.getName().c_str());
  if (platform_) {
    getReportHandler().error(
        "EVS already exists",
        "scx::scx_set_single_evs() called but multiple EVSes are attempting to be registered.(%s)",
        platform.getName().c_str());
    return;
  }
  platform_ = &platform;
  if (!std::getenv("QN_SCX_DISABLE_BANNER")) {
    std::cout << (std::getenv("QN_SCX_PRINT_VALIDATION_PLATFORM_BANNER")
                      ? kt::validationBanner("RMX Target Model")
                      : "\n" + kt::versionBanner())
              << std::endl;
  }

  targets_.describe(platform.getName(), platform.instances);
}

void SimulationEngine::unregisterSubsystem(ExportedVirtualSubsystem& platform) {
  if (platform_ != &platform) return;
  trace("unregisterSubsystem(): evsPtr->getName()='%s'", platform.getName().c_str());
  end();
  platform_ = nullptr;
}

// ---- The run

void SimulationEngine::announce(SimulationPhase phase) {
  trace("phase %u", uint32_t(phase));
  sorel_->announce(phase);
}

void SimulationEngine::connect() {
  if (std::exchange(connected_, true) || !platform_) return;
  trace("connect()");
  auto unlessEnding = [&ending = shutdownRequested_, &platform = *platform_](auto step) {
    if (!ending) (platform.*step)();
  };
  if (!kumoServerWanted_) plugins.leaveOut(kKUMOServerPlugin);
  if (!plugins.instantiate()) requestShutdown();
  if (debugEnabled_)
    for (const auto& [name, view] : plugins.debugViews()) targets_.add(name, "Plugin", *view);
  announce(SimulationPhase::InitialPluginLoadingComplete);
  announce(SimulationPhase::InstantiateEnter);
  announce(SimulationPhase::Instantiate);
  unlessEnding(&ExportedVirtualSubsystem::instantiate);
  announce(SimulationPhase::InstantiateLeave);
  unlessEnding(&ExportedVirtualSubsystem::configure);
  announce(SimulationPhase::InitEnter);
  announce(SimulationPhase::Init);
  unlessEnding(&ExportedVirtualSubsystem::init);
  announce(SimulationPhase::InitLeave);
  unlessEnding(&ExportedVirtualSubsystem::interconnect);
  announce(SimulationPhase::BeforeEndOfElaboration);
}

void SimulationEngine::init() {
  if (std::exchange(initialized_, true) || !platform_) return;
  trace("init()");
  if (kumoLogWanted_) logDebugCalls();
  const kt::KUMOMap debugViews = platform_->populateKumoMap();
  targets_.attach(debugViews);
  traces_ = std::make_unique<kt::KTTraceManager>(debugViews);
  registerAs(traceInterfaces_, traces_.get());
  exitCodes_ = std::make_unique<ExitCodes>(*traces_, exitRecords_);
  sorel_->publishComponents(*traces_);
  if (!plugins.attach()) return requestShutdown();
  targets_.shutdownOnRelease = settings.shutdownOnRelease;
  attachConsole();
  // The run that reset() asks for meets this stop, and the simulation starts without a pause. Without it, as
  // when a debugger is expected, the simulation pauses before its first step.
  controller_.stop();
  announce(SimulationPhase::EndOfElaboration);
  printListings();
}

void SimulationEngine::printListings() {
  const auto& [instances, memory, registers] =
      std::tie(settings.listInstances, settings.listMemory, settings.listRegisters);
  if (!instances && !memory && !registers) return;
  requestShutdown();
  const std::string& name = settings.listingFile;
  std::ofstream file;
  if (!name.empty()) file.open(name);
  std::ostream& out = name.empty() ? std::cout : file;
  if (instances) listInstances(targets_, out);
  if (memory) listMemory(targets_, out);
  if (registers) listRegisters(targets_, settings.checkRegisters, out);
  if (out.flush()) return;
  getReportHandler().error(instances ? "list instance error"
                           : memory  ? "list memory error"
                                     : "list register error",
                           "Fatal Error: Failed to %s output stream %s",
                           name.empty() || file.is_open() ? "write" : "open", name.c_str());
}

void SimulationEngine::reset() {
  if (std::exchange(reset_, true) || !platform_ || shutdownRequested_) return;
  trace("reset()");
  announce(SimulationPhase::InitialResetEnter);
  announce(SimulationPhase::InitialReset);
  platform_->reset();
  hasStarted_ = true;
  announce(SimulationPhase::InitialResetLeave);
  announce(SimulationPhase::StartOfSimulation);
  if (kumoServerWanted_)
    getReportHandler().info(getName().c_str(), "KUMO Debug Server started for ZURN Models...");
  platform_->loader.loadPending();
  if (!settings.restoreDirectory.empty() &&
      !restoreCheckpoint(targets_, *checkpoint_, settings.restoreDirectory)) {
    return requestShutdown();
  }
  setBreakpoints(targets_, settings.breakpoints);
  setStartAddresses(targets_, settings.startAddresses);
  if (settings.statistics) statistics_ = std::make_unique<Statistics>();
  limits_ =
      std::make_unique<RunLimits>(settings.cpuTimeLimit, settings.runTimeLimit, [this](const char* reason) {
        getReportHandler().info("Simulation is stopping. Reason", "%s", reason);
        ++errorCount_;
        requestShutdown();
      });
  startRun();
}

void SimulationEngine::startRun() {
  if (debugEnabled_ && !runSimulation_) return;
  if (settings.cycleLimit == 0) return controller_.run();
  lastCycle_ = countCycles(targets_).value_or(0) + settings.cycleLimit;
  if (stepCycles(targets_, settings.cycleLimit)) return;
  ++errorCount_;
  requestShutdown();
}

void SimulationEngine::resetAgain() {
  announce(SimulationPhase::ResetEnter);
  announce(SimulationPhase::Reset);
  if (platform_ && !shutdownRequested_) platform_->reset();
  announce(SimulationPhase::ResetLeave);
  if (!kumoExec_.callbackReset.isUnbound()) kumoExec_.callbackReset(0);
}

void SimulationEngine::end() {
  if (std::exchange(ended_, true)) return;
  trace("end()");
  announce(SimulationPhase::EndOfSimulation);
  if (!kumoExec_.callbackModeChangeStop.isUnbound()) kumoExec_.callbackModeChangeStop();
  simShutdown();
  shutdown();
  controller_.remove_callback(*this);
  std::string summary;
  if (statistics_)
    summary = statistics_->summary(getName(), kt::ticksToSeconds(scheduler().getCurrentTime(), scheduler()),
                                   targets_);
  limits_.reset();
  kt::TaskQueue::instance().close();
  detachConsole();
  plugins.release(kKUMOServerPlugin);  // which looks at all targets, other plug-ins among them
  writeMemoryDumps(targets_, settings.memoryDumps);
  if (!settings.saveDirectory.empty()) saveCheckpoint(targets_, *checkpoint_, settings.saveDirectory);
  if (platform_) platform_->disconnect();
  announce(SimulationPhase::TerminateEnter);
  announce(SimulationPhase::Terminate);
  if (platform_) platform_->terminate();
  sorel_->withdrawComponents();
  announce(SimulationPhase::TerminateLeave);
  plugins.release();
  targets_.removeFronts();
  exitCodes_.reset();
  std::cout << summary << std::flush;
}

void SimulationEngine::requestShutdown() {
  auto& tasks = kt::TaskQueue::instance();
  tasks.endWaits();  // or a client that never answers could keep the run from its end
  if (tasks.isSimulationThread())
    shutdown();
  else
    tasks.post([this] { shutdown(); }, this);
}

void SimulationEngine::shutdown() {
  if (shutdownRequested_.exchange(true)) return;
  trace("shutdown()");
  if (platform_) platform_->interrupt();
  if (connected_) controller_.shutdown();
}

void SimulationEngine::simShutdown() {
  targets_.shutdownOnRelease = true;
  if (!targets_.tell([](eslapi::KUMOSimulationCallback& callback) { callback.simShutdown(); }))
    requestShutdown();
}

bool SimulationEngine::breathe() {
  kt::TaskQueue::instance().serve();
  if (platform_) platform_->idle();
  return !shutdownRequested_;
}

// ---- What the controller tells

void SimulationEngine::notify_running() {
  trace("notify_running()");
  sorel_->timeChanged();
  if (!kumoExec_.callbackModeChangeRun.isUnbound()) kumoExec_.callbackModeChangeRun();
}

void SimulationEngine::notify_stopped() {
  trace("notify_stopped()");
  sorel_->timeChanged();
  if (!kumoExec_.callbackModeChangeStop.isUnbound()) kumoExec_.callbackModeChangeStop();
  // Without anybody who could let it run again, a stopped simulation is over.
  if (debugEnabled_ || targets_.hasDebuggers()) return;
  if (settings.cycleLimit && countCycles(targets_).value_or(lastCycle_) >= lastCycle_)
    getReportHandler().info("Simulation is stopping. Reason", "Cycle limit has been exceeded.");
  requestShutdown();
}

void SimulationEngine::notify_idle() {
  if (platform_ && !shutdownRequested_) platform_->idle();
}

void SimulationEngine::message(const std::string& text, int severity) {
  auto& report = getReportHandler();
  // The place in this file would send users the wrong way.
  const ReportTitle name(getName().c_str(), "(unknown)", 0);
  switch (kt::MessageLevel(severity)) {
    case kt::MessageLevel::Fatal:
      ++errorCount_;
      report.fatal(name, "%s", text.c_str());
      requestShutdown();
      break;
    case kt::MessageLevel::Error:
      ++errorCount_;
      report.error(name, "%s", text.c_str());
      break;
    case kt::MessageLevel::Warning:
      report.warning(name, "%s", text.c_str());
      break;
    case kt::MessageLevel::Debug:
      report.info_at(scx_report_handler::kTrace, name, "%s", text.c_str());
      break;
    default:
      report.info(name, "%s", text.c_str());
  }
}

void SimulationEngine::attachConsole() {
  console_ = std::make_unique<TargetConsole>();
  constexpr auto events = eslapi::only({eslapi::KUMO_CB_String});
  for (const auto* target : targets_.processors()) {  // nobody else runs a program that prints
    const auto status = target->debugView->KUMOXfaceAddCallback(console_.get(), events.data());
    if (status != eslapi::KUMO_STATUS_OK && status != eslapi::KUMO_STATUS_CmdNotSupported)
      getReportHandler().error("add callback failed", "'%s'", target->info.instanceName.c_str());
  }
}

void SimulationEngine::detachConsole() {
  if (!console_) return;
  for (const auto* target : targets_.processors()) target->debugView->KUMOXfaceRemoveCallback(console_.get());
  console_.reset();
}

// ---- What the command line sets

bool SimulationEngine::setParameter(const std::string& name, const std::string& value) {
  if (plugins.setParameter(name, value)) return true;
  // "*." stands for every platform.
  if (platform_) return platform_->parameters.set(name.starts_with("*.") ? name.substr(2) : name, value);
  getReportHandler().warning("parameter error", "'%s': parameter not found", name.c_str());
  return false;
}

bool SimulationEngine::getParameter(const std::string& name, std::string& value) {
  return plugins.getParameter(name, value) || (platform_ && platform_->parameters.get(name, value));
}

void SimulationEngine::readConfigurationFile(const std::string& file) {
  constexpr const char* kFault = "configuration file error";
  std::ifstream in(file);
  if (!in) getReportHandler().error(kFault, "%s: Opening file", file.c_str());
  if (in && readAssignments(in, file, [this](auto& name, auto& value) { return setParameter(name, value); }))
    return;
  getReportHandler().fatal(kFault, "%s: Error(s) occured when reading", file.c_str());
  std::exit(1);
}

std::vector<eslapi::KUMOParameterInfo_t> SimulationEngine::listParameterInformation() {
  auto infos = platform_ ? platform_->parameters.list() : std::vector<eslapi::KUMOParameterInfo_t>();
  plugins.listParameters(infos);
  return infos;
}

std::map<std::string, std::string> SimulationEngine::listParameterValues() {
  auto values = platform_ ? platform_->parameters.values() : std::map<std::string, std::string>();
  plugins.listValues(values);
  return values;
}

void SimulationEngine::loadApplication(const std::string& instance, const std::string& file) {
  if (platform_) platform_->loader.loadApplication(instance, file);
}

void SimulationEngine::loadData(const std::string& instance, const std::string& file,
                                const std::string& address) {
  if (platform_) platform_->loader.loadData(instance, file, address);
}

bool SimulationEngine::enableDebug(bool kumoServer, bool runSimulation, bool debugOnly) {
  kumoServerWanted_ = !initialized_ && kumoServer;
  debugEnabled_ = !initialized_ && (kumoServer || debugOnly || std::getenv("QN_ALLOW_DEBUG_PLUGIN"));
  runSimulation_ = runSimulation;
  return debugEnabled_;
}

void SimulationEngine::enableLogging(bool on) { kumoLogWanted_ = on || std::getenv("KT_ENABLE_KUMO_LOG"); }

void SimulationEngine::logDebugCalls() {
  kt::raiseDescriptorLimit();  // each target has a file
  const char* const setting = std::getenv("KT_ENABLE_KUMO_LOG");
  const bool isFile = setting && std::filesystem::is_regular_file(setting);
  targets_.makeFront = [parameters = std::string(isFile ? setting : "")](auto& instance, auto& debugView) {
    return kumo::makeCallLog(debugView, "KUMOlog-" + instance, parameters);
  };
}

void SimulationEngine::printPortNumber(bool on) {
  if (!on) return;
  setenv("SERVER_KUMO_PRINT_PORT", "1", 1);
  setenv("SOREL_PRINT_PORT_NUMBER", "1", 1);
}

void SimulationEngine::startSorelServer() {
  if (sorel_->startServer(settings.sorelMinPort, settings.sorelMaxPort)) debugEnabled_ = !initialized_;
}

void SimulationEngine::stopSorelServer() { sorel_->stopServer(); }

void SimulationEngine::enableSorelLog(unsigned level) {
  sorel_->setLogLevel(level);
  const std::string verbosity = std::to_string(level - 1);
  setenv("SOREL_TCP_SERVER_VERBOSE", verbosity.c_str(), 1);
  setenv("SOREL_TCP_CLIENT_VERBOSE", verbosity.c_str(), 1);
}

void SimulationEngine::doAnalytics() {}

}  // namespace scx
