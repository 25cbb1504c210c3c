// The one object that drives a simulation from its start to its end.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "foundations/numbers.h"
#include "plugins/plugin_manager.h"
#include "runtime/control_targets.h"
#include "runtime/debug_targets.h"
#include "runtime/execution_ports.h"
#include "runtime/exit_codes.h"
#include "runtime/run_limits.h"
#include "runtime/run_settings.h"
#include "runtime/simcontroller.h"
#include "runtime/statistics.h"
#include "runtime/target_parameters.h"
#include "runtime/usage_reports.h"

namespace cp {
class Checkpoint;
}

namespace scx {

class ExportedVirtualSubsystem;
class SorelControl;

/// The steps of a run, as plug-ins and debuggers are told about them.
enum class SimulationPhase : uint32_t {
  InitialPluginLoadingComplete,
  InstantiateEnter,
  Instantiate,
  InstantiateLeave,
  InitEnter,
  Init,
  InitLeave,
  BeforeEndOfElaboration,
  EndOfElaboration,
  InitialResetEnter,
  InitialReset,
  InitialResetLeave,
  StartOfSimulation,
  ResetEnter,
  Reset,
  ResetLeave,
  EndOfSimulation,
  TerminateEnter,
  Terminate,
  TerminateLeave,
};

/// Only the simulation thread may use it, except for functions that any thread may call. Components see the
/// engine as a component with the ports of components/view/execution_control.h.
class SimulationEngine final : public kt::SimulationContext, private scx_simcallback_if {
 public:
  /// Creates the engine of the process, unless there is one already. The controller must exist longer, and
  /// the platform must be gone before destroy().
  static void create(const std::string& name, scx_simcontrol_if& controller);
  static void destroy();
  ~SimulationEngine() override;
  const std::string& getName() const { return name_; }

  RunSettings settings;
  kt::PluginManager plugins{interfaces_};
  /// Loads the requested plug-ins. The first call also loads those that the environment names, and the server
  /// for debuggers. Their parameters can then be set. connect() makes this call if nobody else has.
  void loadPlugins(const std::vector<std::string>& requests = {});

  /// There can be only one platform: a second one is an error, and isn't registered.
  void registerSubsystem(ExportedVirtualSubsystem& platform);
  void unregisterSubsystem(ExportedVirtualSubsystem& platform);

  /// Sets or gets a parameter by its full name, "instance.parameter". Returns false if that fails;
  /// setParameter() also reports why.
  bool setParameter(const std::string& name, const std::string& value);
  bool getParameter(const std::string& name, std::string& value);
  /// Gets a parameter as a bool or an integer. If its text isn't a valid value of this type, returns
  /// false and leaves `value` unchanged.
  template <std::integral T>
  bool getParameter(const std::string& name, T& value) {
    std::string text;
    const auto found = getParameter(name, text) ? kt::parseAs<T>(text) : std::nullopt;
    if (found) value = *found;
    return found.has_value();
  }
  /// Reports every error in the file, and returns false if there is one.
  bool readConfigurationFile(const std::string& file);
  std::vector<eslapi::KUMOParameterInfo_t> listParameterInformation();
  std::map<std::string, std::string> listParameterValues();

  /// Before the platform has been reset, these only note what to load then.
  void loadApplication(const std::string& instance, const std::string& file);
  void loadApplicationAll(const std::string& file) { loadApplication("*", file); }
  void loadData(const std::string& instance, const std::string& file, const std::string& address);
  void loadDataAll(const std::string& file, const std::string& address) { loadData("*", file, address); }

  /// Lets debuggers use the simulation: through the KUMO server, or only inside the process with `debugOnly`.
  /// The run then waits for them, unless `runSimulation` is set. Returns false if there can be no debuggers.
  bool enableDebug(bool kumoServer, bool runSimulation, bool debugOnly);
  /// Turns the log of all debug calls on or off. The environment variable KT_ENABLE_KUMO_LOG keeps it on, and
  /// can name a file that says what to leave out.
  void enableLogging(bool on);
  void printPortNumber(bool on);
  void startSorelServer();
  void stopSorelServer();
  void enableSorelLog(unsigned level);
  /// Starts to report which parts of the platform are used.
  void doAnalytics();

  // The steps of a run, called in SystemC's phases. Further calls do nothing.
  void connect();  // before the end of elaboration
  void init();     // at the end of elaboration
  void reset();    // at the start of simulation
  void end();      // at the end of simulation

  /// Resets a platform that isn't running.
  void resetAgain();

  /// Ends the run at the next safe point. Any thread may call it, but no signal handler: it takes locks.
  void requestShutdown();
  /// The same for a run that has exceeded a limit: it counts as failed. Only for the simulation thread.
  void failAtLimit(const char* reason);
  bool isEnding() const { return shutdownRequested_ || ended_; }
  /// Whether the program must not start any threads, because runs that are to be compared could then differ.
  bool isSingleThreaded() const { return isSingleThreaded_; }
  /// Whether the platform is built and its programs are loaded. Before that, no requests are served.
  bool hasStarted() const { return hasStarted_; }

  /// Shows a message of a component. After an error, the program's exit code isn't 0.
  void message(const std::string& text, int severity);

  /// Counts errors that models have reported, components and plug-ins that have failed, and limits that have
  /// ended the run.
  uint64_t getModelErrorCount() const;
  const std::vector<ModelExitRecord>& getModelExitRecords() const { return exitRecords_; }

  DebugTargets& targets() { return targets_; }
  ControlTargets& controlTargets() { return controlTargets_; }
  kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler() { return controller_.get_scheduler(); }
  scx_simcontrol_if& controller() { return controller_; }

  /// Does the work without showing what targets print meanwhile.
  void withoutConsole(const std::function<void()>& work);

  // The engine's interface for components
  kt::Component* getSimulationEngine() override { return &ports_.component(); }
  eslapi::KUInterfaceRegistry* getGlobalInterface() override { return &interfaces_; }
  void registerControlTarget(kt::ControlTarget& target, const std::string& instance) override {
    controlTargets_.add(target, instance);
  }
  void controlTargetHalted(kt::ControlTarget& target, bool atDebugPoint) override {
    controlTargets_.halted(target, atDebugPoint);
  }
  void stepControlTarget(kt::ControlTarget& target, uint32_t count) override {
    controlTargets_.step(target, count);
  }

 private:
  SimulationEngine(const std::string& name, scx_simcontrol_if& controller);

  void readEnvironment();
  void setQuantum();
  bool startPlugins();
  void publishPlatform();
  bool enterPhase(QTR::PluginPhase phase, const char* name);
  void announce(SimulationPhase phase);
  void announceEnd();
  void shutdown();
  void logDebugCalls();
  void printListings();
  void startLimits();
  void startRun();

  void notify_running() override;
  void notify_stopped() override;
  void notify_idle() override;

  const std::string name_;
  scx_simcontrol_if& controller_;
  eslapi::KUInterfaceRegistry interfaces_{"scx::SimulationContext::m_interfaceRegistry"};
  eslapi::KUInterfaceRegistry traceInterfaces_{"scx::SimulationEngine::m_qtrInterfaceRegistry"};
  kt::SimpleComponentRegistry components_{&interfaces_};
  DebugTargets targets_;
  const std::unique_ptr<cp::Checkpoint> checkpoint_;
  TargetParameters targetParameters_{targets_};
  ControlTargets controlTargets_;
  ExecutionPorts ports_;
  UsageReports usage_{ports_.component()};

  ExportedVirtualSubsystem* platform_ = nullptr;
  bool debugEnabled_ = false;
  bool runSimulation_ = true;
  bool kumoServerWanted_ = false;
  bool kumoLogWanted_ = false;
  uint64_t lastCycle_ = 0;  // where the cycle limit ends the run; 0 for no limit

  bool arePluginsLoaded_ = false;
  bool connected_ = false;
  bool initialized_ = false;
  bool reset_ = false;
  std::atomic<bool> ended_ = false;
  std::atomic<bool> hasStarted_ = false;
  std::atomic<bool> shutdownRequested_ = false;

  bool isSingleThreaded_ = false;

  class TargetConsole;
  std::unique_ptr<TargetConsole> console_;
  std::unique_ptr<RunLimits> limits_;
  std::unique_ptr<kt::v1_scheduler::Timer> endOfTime_;
  std::unique_ptr<Statistics> statistics_;
  std::atomic<uint64_t> errorCount_ = 0;
  std::vector<ModelExitRecord> exitRecords_;
  std::unique_ptr<kt::KTTraceManager> traces_;
  std::unique_ptr<ExitCodes> exitCodes_;
  std::unique_ptr<SorelControl> sorel_;
};

/// Debug calls and Sorel messages from this thread run on it, and not on the simulation thread. The two
/// threads must never run at the same time.
void scx_register_synchronous_thread(std::thread::id thread);

/// The engine of the process. If there is none, prints a message and ends the program.
SimulationEngine& getSimulationEngine();

}  // namespace scx
