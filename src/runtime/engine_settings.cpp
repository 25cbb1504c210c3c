// The engine's settings, from the command line and from programs that embed the platform.
#include <cstdlib>
#include <iterator>
#include <utility>

#include "debug/kumo/call_log.h"
#include "foundations/file_descriptor.h"
#include "foundations/paths.h"
#include "runtime/configuration_file.h"
#include "runtime/exported_subsystem.h"
#include "runtime/kumo_plugin.h"
#include "runtime/report_handler.h"
#include "runtime/simulation_engine.h"
#include "runtime/sorel_control.h"

namespace scx {
namespace {

constexpr Trace trace("SimulationEngine");

}  // namespace

void SimulationEngine::loadPlugins(const std::vector<std::string>& requests) {
  const auto value = [](const char* variable) {
    const char* const text = std::getenv(variable);
    return text ? text : "(null)";
  };
  trace("loadPlugins(): QN_PLUGINS='%s', QN_TRACE_PLUGINS='%s'", value("QN_PLUGINS"),
        value("QN_TRACE_PLUGINS"));
  const bool isFirstCall = !std::exchange(arePluginsLoaded_, true);
  if (isFirstCall) plugins.loadFromEnvironment();
  for (const std::string& request : requests) {
    trace("loadPlugin('%s')", request.c_str());
    plugins.load(request);
  }
  if (isFirstCall) plugins.load(kKUMOServerRequest);
}

bool SimulationEngine::setParameter(const std::string& name, const std::string& value) {
  if (plugins.setParameter(name, value)) return true;
  if (const auto isSet = targetParameters_.set(name, value, reset_)) return *isSet;
  // "*." means every platform.
  if (platform_) return platform_->parameters.set(name.starts_with("*.") ? name.substr(2) : name, value);
  getReportHandler().warning("parameter error", "'%s': parameter not found", name.c_str());
  return false;
}

bool SimulationEngine::getParameter(const std::string& name, std::string& value) {
  return plugins.getParameter(name, value) || targetParameters_.get(name, value) ||
         (platform_ && platform_->parameters.get(name, value));
}

bool SimulationEngine::readConfigurationFile(const std::string& file) {
  constexpr const char* kFault = "configuration file error";
  std::istringstream in = kt::openText(file);
  if (!in) getReportHandler().error(kFault, "%s: Opening file", file.c_str());
  if (in && readAssignments(in, file, [this](auto& name, auto& value) { return setParameter(name, value); }))
    return true;
  getReportHandler().fatal(kFault, "%s: Error(s) occured when reading", file.c_str());
  return false;
}

std::vector<eslapi::KUMOParameterInfo_t> SimulationEngine::listParameterInformation() {
  auto infos = platform_ ? platform_->parameters.list() : std::vector<eslapi::KUMOParameterInfo_t>();
  plugins.listParameters(infos);
  std::ranges::move(targetParameters_.list(), std::back_inserter(infos));
  return infos;
}

std::map<std::string, std::string> SimulationEngine::listParameterValues() {
  auto values = platform_ ? platform_->parameters.values() : std::map<std::string, std::string>();
  plugins.listValues(values);
  values.merge(targetParameters_.values());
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
  trace("enableDebug(kumoServer=%s, runSimulation=%s, debugOnly=%s)", boolText(kumoServer),
        boolText(runSimulation), boolText(debugOnly));
  kumoServerWanted_ = !initialized_ && kumoServer;
  debugEnabled_ = !initialized_ && (kumoServer || debugOnly || std::getenv("QN_ALLOW_DEBUG_PLUGIN"));
  runSimulation_ = runSimulation;
  return debugEnabled_;
}

void SimulationEngine::enableLogging(bool on) {
  trace("enableLogging(%s)", boolText(on));
  kumoLogWanted_ = on || std::getenv("KT_ENABLE_KUMO_LOG");
}

void SimulationEngine::logDebugCalls() {
  kt::raiseDescriptorLimit();  // each target has its own file
  const char* const setting = std::getenv("KT_ENABLE_KUMO_LOG");
  const bool isFile = setting && *setting && std::string_view(setting) != "1";
  const auto filter = isFile ? kumo::LogFilter(setting) : kumo::LogFilter();
  targets_.makeWrapper = [filter](auto& instance, auto& debugView) {
    return kumo::makeCallLog(debugView, "KUMOlog-" + instance, filter);
  };
}

void SimulationEngine::printPortNumber(bool on) {
  trace("printPortNumber(%s)", boolText(on));
  if (!on) return;
  setenv("SERVER_KUMO_PRINT_PORT", "1", 1);
  setenv("SOREL_PRINT_PORT_NUMBER", "1", 1);
}

void SimulationEngine::startSorelServer() {
  trace("startSorelServer(%u, %u)", settings.sorelMinPort, settings.sorelMaxPort);
  if (!sorel_->startServer(settings.sorelMinPort, settings.sorelMaxPort)) return;
  debugEnabled_ = !initialized_;
  usage_.track("DebugServer", "Sorel");
}

void SimulationEngine::stopSorelServer() {
  trace("stopSorelServer()");
  sorel_->stopServer();
}

void SimulationEngine::enableSorelLog(unsigned level) {
  trace("enableSorelLog(%u)", level);
  sorel_->setLogLevel(level);
  const std::string verbosity = std::to_string(level > 0 ? level - 1 : 0);
  setenv("SOREL_TCP_SERVER_VERBOSE", verbosity.c_str(), 1);
  setenv("SOREL_TCP_CLIENT_VERBOSE", verbosity.c_str(), 1);
}

void SimulationEngine::doAnalytics() {
  trace("doAnalytics()");
  usage_.start(getName());
}

}  // namespace scx
