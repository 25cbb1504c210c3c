// Manages the plug-ins of a run: loads them, keeps their parameters until it creates them, and tells them
// about the phases of the run.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "components/view/interface.h"
#include "foundations/dynamic_library.h"
#include "plugins/plugin_interfaces.h"

namespace kt {

/// Reports plug-ins that fail on the standard error stream, counts them, and continues with the others.
class PluginManager {
 public:
  /// `simulation` must provide the component registry.
  explicit PluginManager(eslapi::KUInterface& simulation) : simulation_(simulation) {}
  ~PluginManager() { release(); }
  PluginManager(const PluginManager&) = delete;

  /// The factories of the built-in plug-ins. "<<internal><NAME>>" refers to the one with this name.
  std::map<std::string, QTR::v0::PluginFactory*> builtIn;
  /// Returns the factory for a library that has a Sorel plug-in's entry point.
  std::function<QTR::v0::PluginFactory&(const std::string& path)> openSorelPlugin;
  /// Gets the warnings about parameters. They aren't failures.
  std::function<void(const std::string& text)> warnOfParameter;

  /// Loads the plug-ins that QN_TRACE_PLUGINS and QN_PLUGINS name, separated by semicolons.
  void loadFromEnvironment();
  /// Loads a plug-in: [|PARAMETER[=VALUE]|]... [INSTANCE=]FILE. The file may start with <<exec_path>>, which
  /// stands for the program's directory, and before that with <<quiet>>, to ignore a library that can't be
  /// loaded. It can also be a built-in plug-in. Unlike those in the request, `settings` may contain any
  /// character. After instantiate(), loading always fails.
  using Settings = std::vector<std::pair<std::string, std::string>>;
  void load(const std::string& request, const Settings& settings = {});

  /// These take a parameter's full name, "TYPE.instance.parameter", and return false if no plug-in has it. A
  /// value that the plug-in was loaded with can't be changed.
  bool setParameter(std::string_view name, const std::string& value);
  bool getParameter(std::string_view name, std::string& value);
  void listParameters(std::vector<eslapi::KUMOParameterInfo_t>& infos) const;
  void listValues(std::map<std::string, std::string>& values) const;

  /// Plug-ins whose names start with this prefix are never created, but keep their parameters.
  void leaveOut(std::string_view prefix);
  /// Creates the plug-ins, before the platform exists.
  void instantiate();
  /// Tells the plug-ins that a phase begins, in which they find each other or attach to the platform. Returns
  /// false if one fails.
  bool enter(QTR::PluginPhase phase);
  /// The debug views that plug-ins offer, by name.
  std::vector<std::pair<std::string, eslapi::KUMO*>> debugViews();
  /// Tells the plug-ins whose names start with this prefix that the run is over.
  void release(std::string_view prefix = {});

  size_t failures() const { return failures_; }

 private:
  struct Parameter {
    eslapi::KUMOParameterInfo_t info;  // under its full name, with the plug-in's own id
    std::string value;
    bool isFixed = false;
  };
  struct Plugin {
    std::string file;          // as the user has written it
    std::string instanceName;  // unique
    std::string name;          // "TYPE.instance", or the instance alone if there is no type
    QTR::v0::PluginFactory& factory;
    std::vector<Parameter> parameters = {};
    bool isLeftOut = false;
    QTR::v0::PluginInstance* instance = nullptr;
    std::unique_ptr<eslapi::KUMO> parameterView = nullptr;  // if it only offers parameters
  };

  QTR::v0::PluginFactory& findFactory(const DynamicLibrary& library, const std::string& path);
  void add(QTR::v0::PluginFactory& factory, const std::string& file, const std::string& instance,
           const Settings& settings);
  std::string uniqueName(const std::string& name) const;
  void applySettings(Plugin& plugin, const Settings& settings);
  Parameter* findParameter(std::string_view name);
  void instantiate(Plugin& plugin);
  eslapi::KUMOReturn_t tell(QTR::v0::PluginInstance& plugin, QTR::PluginPhase phase);

  /// Runs a step for a plug-in. If that throws, reports the reason and returns false.
  template <class Step>
  bool attempt(const char* doing, const std::string& file, Step step);

  eslapi::KUInterface& simulation_;
  eslapi::KUInterfaceRegistry offered_{"PluginManager"};  // what plug-ins see of the simulation
  /// What the libraries' entry functions have returned. Each is called only once, because some plug-ins fill
  /// their list of parameters there.
  std::map<eslapi::KUInterface* (*)(), eslapi::KUInterface*> entries_;
  std::vector<Plugin> plugins_;
  bool areCreated_ = false;
  size_t failures_ = 0;
};

}  // namespace kt
