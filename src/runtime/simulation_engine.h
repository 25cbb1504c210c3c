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

#include "framework/numbers.h"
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

/// The steps of a run as plug-ins and debuggers are told of them.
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

/// All of it is for the simulation thread, except what says that any thread may call it. Components see the
/// engine as a component with the ports of components/view/execution_control.h.
class SimulationEngine final : public kt::SimulationContext, private scx_simcallback_if {
 public:
  /// Creates the process's engine; a second call keeps the first one. The controller outlives it.
  static void create(const std::string& name, scx_simcontrol_if& controller);
  static void destroy();
  ~SimulationEngine() override;
  const std::string& getName() const { return name_; }

  RunSettings settings;
  kt::PluginManager plugins{interfaces_};

  /// There is one platform; a second one is refused with an error.
  void registerSubsystem(ExportedVirtualSubsystem& platform);
  void unregisterSubsystem(ExportedVirtualSubsystem& platform);

  /// Parameters by their full names, "instance.parameter". A failure is reported and gives false.
  bool setParameter(const std::string& name, const std::string& value);
  bool getParameter(const std::string& name, std::string& value);
  /// The same as a truth value or an integer. False, and `value` stays, when the text isn't wholly such a
  /// value or doesn't fit.
  template <std::integral T>
  bool getParameter(const std::string& name, T& value) {
    std::string text;
    const auto found = getParameter(name, text) ? kt::parseAs<T>(text) : std::nullopt;
    if (found) value = *found;
    return found.has_value();
  }
  /// False when the file has an error; each has been reported.
  bool readConfigurationFile(const std::string& file);
  std::vector<eslapi::KUMOParameterInfo_t> listParameterInformation();
  std::map<std::string, std::string> listParameterValues();

  /// Loads that are asked for before the platform has been reset wait until then.
  void loadApplication(const std::string& instance, const std::string& file);
  void loadApplicationAll(const std::string& file) { loadApplication("*", file); }
  void loadData(const std::string& instance, const std::string& file, const std::string& address);
  void loadDataAll(const std::string& file, const std::string& address) { loadData("*", file, address); }

  /// Whether debuggers may come. The run then waits for them, unless `runSimulation` is set.
  bool enableDebug(bool kumoServer, bool runSimulation, bool debugOnly);
  /// Whether all debug calls are logged. The environment can ask for that, too, with KT_ENABLE_KUMO_LOG,
  /// which may name a file that says what to leave out.
  void enableLogging(bool on);
  void printPortNumber(bool on);
  void startSorelServer();
  void stopSorelServer();
  void enableSorelLog(unsigned level);
  /// Starts the reports of what is used of the platform.
  void doAnalytics();

  // The steps of a run, as SystemC comes to them. Each does its work once.
  void connect();  // before the end of elaboration
  void init();     // at the end of elaboration
  void reset();    // at the start of simulation
  void end();      // at the end of simulation

  /// Brings a platform that isn't running back to its first state.
  void resetAgain();

  /// Ends the run at the next safe point. From any thread, but not from a signal handler: it takes locks.
  void requestShutdown();
  /// The same for a run that has lasted too long, which makes it a failure. For the simulation thread.
  void failAtLimit(const char* reason);
  bool isEnding() const { return shutdownRequested_ || ended_; }
  /// No thread of the program's own may disturb a run that is compared with others.
  bool isSingleThreaded() const { return isSingleThreaded_; }
  /// The platform exists and has its programs. Nobody looks at requests before.
  bool hasStarted() const { return hasStarted_; }

  /// A message of a component; an error counts towards the exit code of the program.
  void message(const std::string& text, int severity);

  /// Errors that models reported, plug-ins that failed, and limits that ended the run.
  uint64_t getModelErrorCount() const { return errorCount_ + plugins.failures(); }
  const std::vector<ModelExitRecord>& getModelExitRecords() const { return exitRecords_; }

  DebugTargets& targets() { return targets_; }
  ControlTargets& controlTargets() { return controlTargets_; }
  kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler() { return controller_.get_scheduler(); }
  scx_simcontrol_if& controller() { return controller_; }

  /// Runs something that makes targets print, without showing it here.
  void withoutConsole(const std::function<void()>& work);

  // What components see of the engine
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
  bool startPlugins();
  void publishPlatform();
  bool enterPhase(QTR::PluginPhase phase, const char* name);
  void announce(SimulationPhase phase);
  void announceEnd();
  void shutdown();
  void logDebugCalls();
  void printListings();
  void attachConsole();
  void detachConsole();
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
  uint64_t lastCycle_ = 0;  // of a run with a cycle limit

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

/// Debug calls and Sorel messages that come on this thread are served on it. It must never run beside the
/// simulation thread.
void scx_register_synchronous_thread(std::thread::id thread);

/// The process's engine; without one the program ends with a message.
SimulationEngine& getSimulationEngine();

}  // namespace scx
