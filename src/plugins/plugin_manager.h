// The plug-ins of a run: loads them, holds their parameters until they are made, and tells them of its
// phases.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "components/view/interface.h"
#include "framework/dynamic_library.h"
#include "plugins/plugin_interfaces.h"

namespace kt {

/// A plug-in that fails is named on the standard error stream and counted, and the run goes on without it.
class PluginManager {
 public:
  /// `simulation` leads to the component registry.
  explicit PluginManager(eslapi::KUInterface& simulation) : simulation_(simulation) {}
  ~PluginManager() { release(); }
  PluginManager(const PluginManager&) = delete;

  /// The plug-ins that the program has in itself: "<<internal><NAME>>" names the factory beside NAME.
  std::map<std::string, QTR::v0::PluginFactory*> builtIn;
  /// Gives the factory of a library that has a Sorel plug-in's entry point.
  std::function<QTR::v0::PluginFactory&(const std::string& path)> openSorelPlugin;
  /// Gets the warnings about parameters. They aren't failures.
  std::function<void(const std::string& text)> warnOfParameter;

  /// Loads the plug-ins that QN_TRACE_PLUGINS and QN_PLUGINS name, separated by semicolons.
  void loadFromEnvironment();
  /// Loads one: [|PARAMETER[=VALUE]|]... [INSTANCE=]FILE. The file may start with <<exec_path>>, the
  /// program's directory, and before that with <<quiet>>, which forgives that it can't be loaded; or it is a
  /// built-in plug-in. Settings that users don't write into the request may hold any character.
  /// It fails once the plug-ins have been made.
  using Settings = std::vector<std::pair<std::string, std::string>>;
  void load(const std::string& request, const Settings& settings = {});

  /// Parameters by their full names, "TYPE.instance.parameter". False when no plug-in has it. A value that
  /// the plug-in was loaded with stays.
  bool setParameter(std::string_view name, const std::string& value);
  bool getParameter(std::string_view name, std::string& value);
  void listParameters(std::vector<eslapi::KUMOParameterInfo_t>& infos) const;
  void listValues(std::map<std::string, std::string>& values) const;

  /// Plug-ins whose names start like this are never made; their parameters stay.
  void leaveOut(std::string_view prefix);
  /// Makes the plug-ins, before there is a platform.
  void instantiate();
  /// Tells the plug-ins of a phase, in which they find each other or attach to the platform. False when one
  /// refuses.
  bool enter(QTR::PluginPhase phase);
  /// The views that plug-ins offer to debuggers, by name.
  std::vector<std::pair<std::string, eslapi::KUMO*>> debugViews();
  /// Tells them that the run is over, or only those whose names start like this.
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
    std::string instanceName;  // no other plug-in has it
    std::string name;          // "TYPE.instance", or the instance alone when there is no type
    QTR::v0::PluginFactory& factory;
    std::vector<Parameter> parameters = {};
    bool isLeftOut = false;
    QTR::v0::PluginInstance* instance = nullptr;
    std::unique_ptr<eslapi::KUMO> parameterView = nullptr;  // of one that offers only parameters
  };

  QTR::v0::PluginFactory& findFactory(const DynamicLibrary& library, const std::string& path) const;
  void add(QTR::v0::PluginFactory& factory, const std::string& file, const std::string& instance,
           const Settings& settings);
  std::string uniqueName(const std::string& name) const;
  void applySettings(Plugin& plugin, const Settings& settings);
  Parameter* findParameter(std::string_view name);
  void instantiate(Plugin& plugin);
  eslapi::KUMOReturn_t tell(QTR::v0::PluginInstance& plugin, QTR::PluginPhase phase);

  /// Does something with a plug-in. False when that throws; the reason is reported.
  template <class Step>
  bool attempt(const char* doing, const std::string& file, Step step);

  eslapi::KUInterface& simulation_;
  eslapi::KUInterfaceRegistry offered_{"PluginManager"};  // what plug-ins see of the simulation
  std::vector<Plugin> plugins_;
  bool areMade_ = false;
  size_t failures_ = 0;
};

}  // namespace kt
