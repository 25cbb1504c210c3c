// The one object that drives a simulation from its start to its end.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "runtime/run_settings.h"

namespace eslapi {
struct KUMOParameterInfo_t;
}

namespace scx {

class scx_simcontrol_if;

/// What a target program or a model gave as the result of the run.
struct ModelExitRecord {
  int32_t exitCode;
  std::string component;
  std::string kind;
  std::string reason;
};

class SimulationEngine {
 public:
  /// Creates the process's engine; a second call keeps the first one.
  static void create(const std::string& name, scx_simcontrol_if* controller);
  static void destroy();

  RunSettings settings;

  /// From now on there may be only one platform, and names of instances may leave its name out.
  void setSingleSubsystem();
  bool hasSubsystems() const;

  void loadPlugin(const std::string& specification);

  /// Parameters by their full names, "instance.parameter". A failure is reported and gives false.
  bool setParameter(const std::string& name, const std::string& value);
  bool getParameter(const std::string& name, std::string& value);
  /// Ends the program when the file has an error.
  void readConfigurationFile(const std::string& file);
  std::vector<eslapi::KUMOParameterInfo_t> listParameterInformation();
  std::map<std::string, std::string> listParameterValues();

  /// Loads that are asked for before the platform has been reset wait until then.
  void loadApplication(const std::string& instance, const std::string& file);
  void loadApplicationAll(const std::string& file);
  void loadData(const std::string& instance, const std::string& file, const std::string& address);
  void loadDataAll(const std::string& file, const std::string& address);

  bool enableDebug(bool kumoServer, bool runSimulation, bool debugOnly);
  void enableLogging(bool on);
  void printPortNumber(bool on);
  void startSorelServer();
  void stopSorelServer();
  void enableSorelLog(unsigned level);
  void doAnalytics();

  /// Ends the run at the next safe point. From any thread, but not from a signal handler: it takes locks.
  void requestShutdown();

  /// Errors that models reported, and limits that ended the run.
  uint64_t getModelErrorCount() const;
  const std::vector<ModelExitRecord>& getModelExitRecords() const;
};

/// The process's engine; without one the program ends with a message.
SimulationEngine& getSimulationEngine();

}  // namespace scx
