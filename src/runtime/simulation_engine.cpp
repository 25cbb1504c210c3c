#include "runtime/simulation_engine.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <systemc>
#include <thread>
#include <tuple>

#include "foundations/host_console.h"
#include "foundations/numbers.h"
#include "foundations/stoppable_sleep.h"
#include "foundations/tasks.h"
#include "foundations/text.h"
#include "foundations/version.h"
#include "framework/singleton_registry.h"
#include "plugins/built_in.h"
#include "runtime/checkpoints.h"
#include "runtime/exported_subsystem.h"
#include "runtime/kumo_plugin.h"
#include "runtime/listings.h"
#include "runtime/processor_commands.h"
#include "runtime/report_handler.h"
#include "runtime/sorel_control.h"

namespace scx {
namespace {

constexpr Trace trace("SimulationEngine");

/// A plain pointer, so that exit() doesn't destroy the engine during a run: by then, parts that the platform
/// needs for its end would be gone.
SimulationEngine* theEngine = nullptr;

constexpr const char* kMarshallingIsOff =
    "Marshalling Sorel and KUMO function calls onto the simulation thread is globally\n"
    "disabled because QN_SCX_DISABLE_KUMO_PROXYING is set to 1.\n"
    "This is only safe when calling Sorel or KUMO functions from threads which are\n"
    "inherently synchronized with the simulation thread (e.g. while the simulation\n"
    "thread is blocked by a surrounding tool).\n"
    "Calling Sorel or KUMO functions from threads without any additional\n"
    "synchronization will lead to random crashes or other misbehavior.\n"
    "The intended way is to not set this environment variable and instead declare\n"
    "each thread that is inherently synchronous with the simulation thread by\n"
    "calling scx_register_synchronous_thread(). For these threads the marshalling is\n"
    "then disabled.";

}  // namespace

/// Shows what target programs print through the debug interface.
class SimulationEngine::TargetConsole final : public eslapi::KUMOCallbackObj {
 public:
  explicit TargetConsole(const DebugTargets& targets) : targets_(targets) {
    constexpr auto events = eslapi::only({eslapi::KUMO_CB_String});
    for (const auto* target : targets.printingTargets()) {
      const auto status = target->debugView->KUMOXfaceAddCallback(this, events.data());
      if (status != eslapi::KUMO_STATUS_OK && status != eslapi::KUMO_STATUS_CmdNotSupported)
        getReportHandler().error("add callback failed", "'%s'", target->info.instanceName.c_str());
    }
  }
  ~TargetConsole() override {
    for (const auto* target : targets_.printingTargets()) target->debugView->KUMOXfaceRemoveCallback(this);
  }

  bool isSilent = false;

 private:
  void doString(const char* text) override {
    if (text && !isSilent) kt::writeToHostConsole(text);
  }

  const DebugTargets& targets_;
};

void scx_register_synchronous_thread(std::thread::id thread) {
  kt::TaskQueue::instance().addSynchronousThread(thread);
}

SimulationEngine& getSimulationEngine() {
  if (theEngine) return *theEngine;
  std::fputs("Fatal: simulation not properly initialized: did you forget to call scx_initialize()?\n",
             stderr);
  std::exit(1);
}

void SimulationEngine::create(const std::string& name, scx_simcontrol_if& controller) {
  trace("create('%s', %p)", name.c_str(), static_cast<void*>(&controller));
  if (!theEngine) theEngine = new SimulationEngine(name, controller);
}

void SimulationEngine::destroy() {
  trace("destroy()");
  delete std::exchange(theEngine, nullptr);
}

SimulationEngine::SimulationEngine(const std::string& name, scx_simcontrol_if& controller)
    : name_(name),
      controller_(controller),
      targets_(name, [this] { requestShutdown(); }),
      checkpoint_(makeEngineCheckpoint(controller.get_scheduler(), settings)),
      controlTargets_(controller),
      ports_(*this, name) {
  trace("SimulationEngine('%s', %p)", name.c_str(), static_cast<void*>(&controller));
  registerAs(targets_.registry, checkpoint_.get());
  registerAs<kt::ComponentRegistry>(interfaces_, &components_);
  components_.registerComponent("scheduler", &controller.get_scheduler());
  components_.registerComponent("kumoSimulation", &targets_.registry);
  components_.registerComponent("qtrRegistry", &traceInterfaces_);
  readEnvironment();
  controller.add_callback(*this);
  sorel_ = std::make_unique<SorelControl>(*this);
  targets_.beforeRemoval = [this](const DebugTargets::Target& target) {
    sorel_->withdrawComponent(target.info.id);
    if (console_) target.debugView->KUMOXfaceRemoveCallback(console_.get());
  };
  plugins.builtIn = kt::builtInPlugins();
  plugins.builtIn[kKUMOServerFactory] = &kumoServerFactory();
  plugins.openSorelPlugin = [this](const std::string& path) -> auto& { return sorel_->openPlugin(path); };
  plugins.warnOfParameter = [](const std::string& text) {
    getReportHandler().warning("parameter error", "%s", text.c_str());
  };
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
  trace("deletePlugins()");
}

void SimulationEngine::readEnvironment() {
  kumoLogWanted_ = std::getenv("KT_ENABLE_KUMO_LOG");
  const char* const disabled = std::getenv("QN_SCX_DISABLE_KUMO_PROXYING");
  const bool isDisabled = disabled && kt::stringToBool(disabled);
  if (isDisabled) getReportHandler().warning("disabling thread marshalling", "%s", kMarshallingIsOff);
  isSingleThreaded_ = std::getenv("ZURN_VALIDATION_DSO_SINGLE_THREADED");
  if (isDisabled || isSingleThreaded_) kt::TaskQueue::instance().runCallsEverywhere();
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

  targets_.addPlatform(platform.getName(), platform.instances);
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
  if (auto& tasks = kt::TaskQueue::instance(); !tasks.isSimulationThread()) {
    trace("connect(): simulation started in a thread different from where scx_initialize() was called");
    tasks.adoptCurrentThread();
    sorel_->adoptCurrentThread();
  }
  if (shutdownRequested_) controller_.shutdown();  // SystemC couldn't be stopped before it had started
  setQuantum();
  auto unlessEnding = [&ending = shutdownRequested_, &platform = *platform_](auto step) {
    if (!ending) (platform.*step)();
  };
  if (startPlugins()) {
    announce(SimulationPhase::InitialPluginLoadingComplete);
    announce(SimulationPhase::InstantiateEnter);
    announce(SimulationPhase::Instantiate);
  } else {
    requestShutdown();
  }
  unlessEnding(&ExportedVirtualSubsystem::instantiate);
  announce(SimulationPhase::InstantiateLeave);
  unlessEnding(&ExportedVirtualSubsystem::configure);
  announce(SimulationPhase::InitEnter);
  announce(SimulationPhase::Init);
  unlessEnding(&ExportedVirtualSubsystem::init);
  announce(SimulationPhase::InitLeave);
  unlessEnding(&ExportedVirtualSubsystem::interconnect);
  publishPlatform();
  announce(SimulationPhase::BeforeEndOfElaboration);
}

/// Sets what the user wants, and defaults for what the program around the platform hasn't set itself.
void SimulationEngine::setQuantum() {
  auto& time = scheduler();
  const auto& [quantum, latency] = std::tie(settings.globalQuantum, settings.minSyncLatency);
  if (quantum || time.getGlobalQuantum() == 0)
    time.setGlobalQuantum(quantum.value_or(kt::secondsToTicks(100e-6, time)));
  if (latency || time.getMinSyncLatency() == 0)
    time.setMinSyncLatency(latency.value_or(kt::secondsToTicks(1e-6, time)));
}

/// Makes the components available to debuggers and scripts.
void SimulationEngine::publishPlatform() {
  if (kumoLogWanted_) logDebugCalls();
  const kt::KUMOMap debugViews = platform_->populateKumoMap();
  targets_.attach(debugViews);
  trace("instantiatePlugins()");
  traces_ = std::make_unique<kt::KTTraceManager>(debugViews);
  registerAs(traceInterfaces_, traces_.get());
  exitCodes_ = std::make_unique<ExitCodes>(*traces_, exitRecords_);
  sorel_->publishComponents(*traces_);
}

bool SimulationEngine::startPlugins() {
  loadPlugins();
  trace("instantiatePlugins()");
  if (!kumoServerWanted_) plugins.leaveOut(kKUMOServerPlugin);
  plugins.instantiate();
  if (debugEnabled_)
    for (const auto& [name, view] : plugins.debugViews()) targets_.add({name, name, "Plugin"}, *view);
  return enterPhase(QTR::PluginPhase::InitialPluginLoadingComplete, "INITIAL_PLUGIN_LOADING_COMPLETE") &&
         enterPhase(QTR::PluginPhase::PluginsConnectToPlugins, "PLUGINS_CONNECT_TO_PLUGINS");
}

bool SimulationEngine::enterPhase(QTR::PluginPhase phase, const char* name) {
  const bool isAccepted = plugins.enter(phase);
  if (!isAccepted)
    getReportHandler().error("register plug-ins failed", "%s (during %s)", getName().c_str(), name);
  return isAccepted;
}

void SimulationEngine::init() {
  if (std::exchange(initialized_, true) || !platform_) return;
  trace("init()");
  if (!enterPhase(QTR::PluginPhase::RegisterInstances, "RegisterInstances")) return requestShutdown();
  targets_.shutdownOnRelease = settings.shutdownOnRelease;
  trace("initDebug(): m_debugEnabled=%s", boolText(debugEnabled_));
  console_ = std::make_unique<TargetConsole>(targets_);
  // Requests a pause before the first step. startRun() cancels it, unless the run has to wait for a debugger.
  ports_.stop();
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
  if (out.flush() || name.empty()) return;  // main.cpp checks standard output at the end
  getReportHandler().error(instances ? "list instance error"
                           : memory  ? "list memory error"
                                     : "list register error",
                           "Fatal Error: Failed to %s output stream %s", file.is_open() ? "write" : "open",
                           name.c_str());
}

void SimulationEngine::reset() {
  if (std::exchange(reset_, true) || !platform_ || shutdownRequested_) return;
  trace("reset()");
  trace("reset_impl(%p)", static_cast<void*>(platform_));
  trace("reset(): getGlobalQuantum()=%llu", static_cast<unsigned long long>(scheduler().getGlobalQuantum()));
  trace("reset(): getMinSyncLatency()=%llu",
        static_cast<unsigned long long>(scheduler().getMinSyncLatency()));
  announce(SimulationPhase::InitialResetEnter);
  announce(SimulationPhase::InitialReset);
  platform_->reset();
  announce(SimulationPhase::InitialResetLeave);
  announce(SimulationPhase::StartOfSimulation);
  platform_->loader.loadPending();
  trace("startDebug(): m_debugEnabled=%s", boolText(debugEnabled_));
  if (kumoServerWanted_) {
    getReportHandler().info(getName().c_str(), "KUMO Debug Server started for ZURN Models...");
    usage_.track("DebugServer", "KUMO");
  }
  hasStarted_ = true;
  if (!settings.restoreDirectory.empty()) {
    // If this fails, nothing is saved later: that could replace the checkpoint that couldn't be restored.
    const std::string saveDirectory = std::exchange(settings.saveDirectory, {});
    if (!restoreCheckpoint(targets_, *checkpoint_, settings.restoreDirectory)) return requestShutdown();
    settings.saveDirectory = saveDirectory;
  }
  setBreakpoints(targets_, settings.breakpoints);
  setStartAddresses(targets_, settings.startAddresses);
  trace("initStatistics(): m_statEnabled=%s", boolText(settings.statistics));
  if (settings.statistics) statistics_ = std::make_unique<Statistics>(targets_);
  startLimits();
  startRun();
}

void SimulationEngine::failAtLimit(const char* reason) {
  if (isEnding()) return;  // the user or the program was faster
  auto& report = getReportHandler();
  report.setQuiet(false);  // users must know why the run fails, even with --quiet
  report.info("Simulation is stopping. Reason", "%s", reason);
  ++errorCount_;
  requestShutdown();
}

void SimulationEngine::startLimits() {
  // Simulated time has 64 bits. The run ends a quarter of an hour before it would overflow, because
  // components calculate with times in the future.
  constexpr uint64_t lastTick = ~uint64_t{0} - (uint64_t{1} << 50);
  const double seconds = settings.simulatedTimeLimit;
  const uint64_t limit = seconds > 0 ? kt::secondsToTicks(seconds, scheduler()) : lastTick;
  endOfTime_ = scheduler().createTimer("end of time", [this, isUsersLimit = limit < lastTick] {
    if (isUsersLimit) {
      getReportHandler().info("Simulation is stopping. Reason", "Simulated time has been exceeded.");
      requestShutdown();
    } else {
      failAtLimit("Simulated time has reached its end, after 213 days.");
    }
    return 0;
  });
  endOfTime_->set(std::min(limit, lastTick) - scheduler().getCurrentTime());
  if (isSingleThreaded_) return;
  trace("initCpuTimeLimits()");
  const auto stop = [this](const char* limit) {
    kt::TaskQueue::instance().post([this, limit] { failAtLimit(limit); });
  };
  limits_ = std::make_unique<RunLimits>(settings, stop);
}

void SimulationEngine::startRun() {
  if (debugEnabled_ && !runSimulation_) return;
  if (settings.cycleLimit == 0) return controlTargets_.run();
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
  ports_.notifyReset();
}

/// Lets scripts look at the board once more. One that never answers delays the end by a second at most.
void SimulationEngine::announceEnd() {
  auto& tasks = kt::TaskQueue::instance();
  tasks.open();
  tasks.endCalls();
  const auto timeout = kt::startOptionalThread([&tasks](std::stop_token stop) {
    kt::sleepUnlessStopped(std::chrono::seconds(1), stop);
    tasks.endWaits();
  });
  announce(SimulationPhase::EndOfSimulation);
}

void SimulationEngine::end() {
  if (ended_.exchange(true)) return;
  trace("end()");
  announceEnd();
  ports_.notifyStopped();
  ports_.simShutdown();
  shutdown();
  controller_.remove_callback(*this);
  trace("collectStatistics(): m_statEnabled=%s", boolText(settings.statistics));
  std::string summary;
  if (statistics_)
    summary = statistics_->summary(getName(), kt::ticksToSeconds(scheduler().getCurrentTime(), scheduler()));
  if (!isSingleThreaded_) trace("endCpuTimeLimits()");
  if (limits_) limits_->endRun();
  trace("endDebug(): m_debugEnabled=%s", boolText(debugEnabled_));
  kt::TaskQueue::instance().close();
  console_.reset();
  plugins.release(kKUMOServerPlugin);  // before other plug-ins, which it uses as targets
  // Whatever fails, the run must end properly. In a program that embeds the platform, SystemC would throw
  // errors instead of showing them.
  using sc_core::sc_report_handler;
  const auto usualActions = sc_report_handler::set_actions(
      sc_core::SC_ERROR, sc_core::SC_LOG | sc_core::SC_DISPLAY | sc_core::SC_CACHE_REPORT);
  std::exception_ptr failure;
  const auto attempt = [&](const auto& step) {
    try {
      step();
    } catch (...) {
      failure = std::current_exception();
    }
  };
  if (hasStarted_) {  // otherwise, there is nothing to save
    attempt([&] { writeMemoryDumps(targets_, settings.memoryDumps); });
    if (const std::string& directory = settings.saveDirectory; !directory.empty())
      attempt([&] { saveCheckpoint(targets_, *checkpoint_, directory); });
  }
  if (platform_) attempt([&] { platform_->disconnect(); });
  announce(SimulationPhase::TerminateEnter);
  announce(SimulationPhase::Terminate);
  if (platform_) attempt([&] { platform_->terminate(); });
  sc_report_handler::set_actions(sc_core::SC_ERROR, usualActions);
  sorel_->withdrawComponents();
  announce(SimulationPhase::TerminateLeave);
  trace("releasePlugins()");
  plugins.release();
  targets_.removeWrappers();
  exitCodes_.reset();
  trace("printStatistics(): m_statEnabled=%s", boolText(settings.statistics));
  std::cout << summary << std::flush;
  kt::SingletonRegistry::dropHold(&interfaces_);
  if (failure) std::rethrow_exception(failure);
}

void SimulationEngine::requestShutdown() {
  auto& tasks = kt::TaskQueue::instance();
  if (tasks.isSimulationThread())
    shutdown();
  else
    tasks.post([this] { shutdown(); }, this);
  // Ends all waits, since a client that never answers could keep the run from ending. This must come last: it
  // also ends the waits for real time, and a run that hasn't got the request yet would race ahead.
  tasks.endWaits();
}

void SimulationEngine::shutdown() {
  if (shutdownRequested_.exchange(true)) return;
  trace("shutdown()");
  if (platform_) platform_->interrupt();
  if (connected_) controller_.shutdown();
}

// ---- Calls from the controller

void SimulationEngine::notify_running() {
  trace("notify_running()");
  ports_.notifyRunning();
  sorel_->timeChanged(true);
}

void SimulationEngine::notify_stopped() {
  trace("notify_stopped()");
  ports_.notifyStopped();
  sorel_->timeChanged(false);
  // If nobody can let it run again, a stopped simulation is over.
  const bool isOver = !debugEnabled_ && !targets_.hasDebuggers();
  const auto tell = [isOver](const std::string& reason) {
    const char* const title = isOver ? "Simulation is stopping. Reason" : "Simulation is paused. Reason";
    getReportHandler().info(title, "%s", reason.c_str());
  };
  if (lastCycle_ > 0 && countCycles(targets_).value_or(lastCycle_) >= lastCycle_) {
    lastCycle_ = 0;  // the limit applies only once
    tell("Cycle limit has been exceeded.");
  } else if (const auto address = findReachedBreakpoint(targets_, settings.breakpoints)) {
    tell(kt::formatText("Breakpoint at %#llx has been reached.", static_cast<unsigned long long>(*address)));
  } else if (isOver && !shutdownRequested_) {
    tell("It was stopped, and there is no debugger to resume it.");
  }
  if (isOver) requestShutdown();
}

void SimulationEngine::notify_idle() {
  if (platform_ && !shutdownRequested_) platform_->idle();
}

void SimulationEngine::message(const std::string& text, int severity) {
  trace("message('%s')", getName().c_str());
  auto& report = getReportHandler();
  // A source line of this file would only mislead users.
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

uint64_t SimulationEngine::getModelErrorCount() const {
  return errorCount_ + plugins.failures() + getReportHandler().componentFailures;
}

void SimulationEngine::withoutConsole(const std::function<void()>& work) {
  if (console_) console_->isSilent = true;
  work();
  if (console_) console_->isSilent = false;
}

}  // namespace scx
