#include "plugins/plugin_manager.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <stdexcept>
#include <tuple>
#include <utility>

#include "components/parameter.h"
#include "foundations/name_filter.h"
#include "foundations/paths.h"
#include "foundations/text.h"
#include "trace/system_trace.h"

namespace kt {

using QTR::PluginPhase;

namespace {

constexpr PluginPhase kPhases[] = {PluginPhase::InitialPluginLoadingComplete,
                                   PluginPhase::PluginsConnectToPlugins, PluginPhase::RegisterInstances};

bool removePrefix(std::string_view& text, std::string_view prefix) {
  const bool found = text.starts_with(prefix);
  if (found) text.remove_prefix(prefix.size());
  return found;
}

/// A plug-in as the user requests it.
struct Request {
  explicit Request(std::string_view text);

  PluginManager::Settings settings;
  std::string instance;
  std::string file;
  std::string builtIn;  // the name of a built-in plug-in; otherwise, there is a path
  std::string path;
  bool isQuiet = false;
};

Request::Request(std::string_view text) {
  while (removePrefix(text, "|")) {
    const size_t end = text.find('|');
    if (end == text.npos) throw std::runtime_error("Mismatched '|' at '" + std::string(text) + "'");
    const std::string_view setting = text.substr(0, end);
    const size_t equals = std::min(setting.find('='), end);
    settings.emplace_back(setting.substr(0, equals), setting.substr(std::min(equals + 1, end)));
    text.remove_prefix(end + 1);
  }
  std::tie(instance, file) = splitInstance(text);
  text = file;
  if (constexpr std::string_view kMark = "<<internal><"; text.starts_with(kMark) && text.ends_with(">>")) {
    builtIn = text.substr(kMark.size(), text.size() - kMark.size() - 2);
    if (instance.empty()) instance = builtIn;
    return;
  }
  isQuiet = removePrefix(text, "<<quiet>>");
  const bool isBesideProgram = removePrefix(text, "<<exec_path>>");
  if (text.empty()) throw std::runtime_error("no library is named");
  const std::filesystem::path named = text;
  // For a name without a directory, the system would search its own directories.
  path = isBesideProgram ? programPath().parent_path() / named.relative_path() : absolute(named);
  if (instance.empty()) instance = named.stem();
}

/// For plug-ins, an empty text is the number 0.
std::optional<ParameterValue> parseValue(const ParameterInfo& parameter, const std::string& text,
                                         std::string& fault) {
  const bool isNothing = text.empty() && parameter.kind == ParameterInfo::Kind::Integer;
  return parameter.parse(isNothing ? "0" : text, fault);
}

/// Settings between bars can be shorter than elsewhere: a flag needs no value, or only its first letter.
std::optional<ParameterValue> parseSetting(const ParameterInfo& parameter, const std::string& text,
                                           std::string& fault) {
  if (parameter.kind != ParameterInfo::Kind::Bool) return parseValue(parameter, text, fault);
  if (text.empty() || text[0] == 'T' || text[0] == 't') return true;
  if (text[0] == 'F' || text[0] == 'f') return false;
  return ParameterInfo{.kind = ParameterInfo::Kind::Integer}.parse(text, fault);
}

/// The debug view of a plug-in that only offers parameters.
class ParameterView final : public eslapi::KUMO {
 public:
  explicit ParameterView(QTR::v0::ParameterInterface& parameters) : parameters_(parameters) {}

  Status KUMOGetParameters(uint32_t start, uint32_t desired, uint32_t* actual,
                           eslapi::KUMOParameterInfo_t* infos) override {
    return parameters_.KUMOGetParameters(start, desired, actual, infos);
  }
  Status KUMOGetParameterInfo(const char* name, eslapi::KUMOParameterInfo_t* info) override {
    return parameters_.KUMOGetParameterInfo(name, info);
  }
  Status KUMOGetParameterValues(uint32_t count, uint32_t* actual,
                                eslapi::KUMOParameterValue_t* values) override {
    return parameters_.KUMOGetParameterValues(count, actual, values);
  }
  Status KUMOSetParameters(uint32_t count, eslapi::KUMOParameterValue_t* values,
                           eslapi::KUMOFactoryErrorMessage_t* error) override {
    return parameters_.KUMOSetParameters(count, values, error);
  }
  eslapi::KUMOFullAddress_t KUMOVirtualToPhysical(const eslapi::KUMOFullAddress_t&) override { return {}; }
  eslapi::KUMOFullAddress_t KUMOPhysicalToVirtual(const eslapi::KUMOFullAddress_t&) override { return {}; }

 private:
  QTR::v0::ParameterInterface& parameters_;
};

bool isVerbose() { return std::getenv("QN_PLUGINS_VERBOSE") || std::getenv("QN_TRACE_PLUGINS_VERBOSE"); }

/// An error whose text already names the plug-in.
struct Failure : std::runtime_error {
  using runtime_error::runtime_error;
};

constexpr const char* kNoEntryPoint =
    "Plugin does not contain GetKUInterface or Sorel entry points.Is this really a valid plugin ?";

std::string nameOf(eslapi::KUMOReturn_t status) {
  const auto names = namesOf(status);
  return std::string(status < names.size() ? names[status] : "KUMO_STATUS_(unknown)");
}

}  // namespace

template <class Step>
bool PluginManager::attempt(const char* doing, const std::string& file, Step step) {
  std::string reason = "unknown exception";
  bool isComplete = false;
  try {
    step();
    return true;
  } catch (const Failure& failure) {
    reason = failure.what();
    isComplete = true;
  } catch (const std::exception& error) {
    reason = error.what();
  } catch (...) {
  }
  if (!isComplete) std::cerr << "When " << doing << " plugin \"" << file << "\":\n";
  std::cerr << reason << std::endl;
  ++failures_;
  return false;
}

// ---- Loading

void PluginManager::loadFromEnvironment() {
  for (const char* variable : {"QN_TRACE_PLUGINS", "QN_PLUGINS"}) {
    const char* const list = std::getenv(variable);
    for (const std::string_view entry : split(list ? list : "", ';'))
      if (!entry.empty()) load(std::string(entry));
  }
}

void PluginManager::load(const std::string& text, const Settings& settings) {
  std::string file = text;
  attempt("loading", file, [&] {
    Request request(text);
    file = request.file;
    if (areCreated_) throw std::runtime_error("It comes too late: the other plug-ins already exist.");
    request.settings.insert(request.settings.end(), settings.begin(), settings.end());
    if (!request.builtIn.empty()) {
      const auto found = builtIn.find(request.builtIn);
      if (found == builtIn.end()) throw std::runtime_error(kNoEntryPoint);
      return add(*found->second, request.file, request.instance, request.settings);
    }
    std::string error;
    const DynamicLibrary library = DynamicLibrary::load(request.path, error);
    if (!library && request.isQuiet) return;
    if (error.find("undefined symbol") != error.npos)
      error += "\nIf it was built for another version of this program, please rebuild it.";
    if (!library) throw std::runtime_error("Error loading plugin: " + error);
    library.keep();
    add(findFactory(library, request.path), request.file, request.instance, request.settings);
  });
}

void PluginManager::add(QTR::v0::PluginFactory& factory, const std::string& file, const std::string& instance,
                        const Settings& settings) {
  auto* const typed = eslapi::obtain<QTR::v1::PluginFactory>(&factory);
  std::string type = typed ? typed->GetType() : "TRACE";
  if (!type.empty()) type += ".";
  const std::string unique = uniqueName(instance);
  Plugin plugin{file, unique, type + unique, factory};
  std::vector<eslapi::KUMOParameterInfo_t> infos(factory.GetNumberOfParameters());
  const auto status = infos.empty() ? eslapi::KUMO_STATUS_OK : factory.GetParameterInfos(infos.data());
  if (status != eslapi::KUMO_STATUS_OK)
    throw std::runtime_error("GetParameterInfos() returned error " + nameOf(status));
  for (auto& info : infos) {
    info.name = plugin.name + "." + info.name.str();
    if (GlobalSystemAttributes::pass(info.name.view()))
      plugin.parameters.push_back({info, ParameterInfo::of(info).defaultText()});
  }
  plugins_.push_back(std::move(plugin));
  applySettings(plugins_.back(), settings);
}

QTR::v0::PluginFactory& PluginManager::findFactory(const DynamicLibrary& library, const std::string& path) {
  const auto getInterface = library.getSymbol<eslapi::KUInterface*()>("GetKUInterface");
  if (!getInterface && openSorelPlugin && library.getSymbol<void()>("sorelInitPlugin"))
    return openSorelPlugin(path);
  if (!getInterface) throw std::runtime_error(kNoEntryPoint);
  const auto [known, isNew] = entries_.try_emplace(getInterface);
  if (isNew) known->second = getInterface();
  eslapi::KUInterface* const entry = known->second;
  if (!entry) throw std::runtime_error("Plugin's GetKUInterface method did return a 0 pointer.");
  if (auto* factory = eslapi::obtain<QTR::v0::PluginFactory>(entry)) return *factory;
  throw std::runtime_error("Plugin does not implement a PluginFactory method.");
}

/// Adds a number to the name if another plug-in already has it.
std::string PluginManager::uniqueName(const std::string& name) const {
  std::string candidate = name;
  for (unsigned number = 0; std::ranges::find(plugins_, candidate, &Plugin::instanceName) != plugins_.end();
       ++number)
    candidate = name + std::to_string(number);
  return candidate;
}

// ---- Parameters

void PluginManager::applySettings(Plugin& plugin, const Settings& settings) {
  for (const auto& [name, value] : settings) {
    if (Parameter* parameter = findParameter(plugin.name + "." + name)) {
      std::string fault;
      const auto parsed = parseSetting(ParameterInfo::of(parameter->info), value, fault);
      const bool isFlag = parsed && parameter->info.dataType == eslapi::KUMO_PARAM_BOOL;
      parameter->value = isFlag ? std::to_string(parsed->number) : value;  // as listings show it
      parameter->isFixed = true;
    } else {
      std::cerr << "Warning: Unknown parameter |" << name << "=" << value << "| for " << plugin.name
                << std::endl;
    }
  }
}

PluginManager::Parameter* PluginManager::findParameter(std::string_view name) {
  for (Plugin& plugin : plugins_)
    for (Parameter& parameter : plugin.parameters)
      if (parameter.info.name == name) return &parameter;
  return nullptr;
}

bool PluginManager::setParameter(std::string_view name, const std::string& value) {
  Parameter* const parameter = findParameter(name);
  if (parameter && !parameter->isFixed) parameter->value = value;
  return parameter;
}

bool PluginManager::getParameter(std::string_view name, std::string& value) {
  Parameter* const parameter = findParameter(name);
  if (parameter) value = parameter->value;
  return parameter;
}

void PluginManager::listParameters(std::vector<eslapi::KUMOParameterInfo_t>& infos) const {
  for (const Plugin& plugin : plugins_)
    for (const Parameter& parameter : plugin.parameters) infos.push_back(parameter.info);
}

void PluginManager::listValues(std::map<std::string, std::string>& values) const {
  for (const Plugin& plugin : plugins_)
    for (const Parameter& parameter : plugin.parameters) values.emplace(parameter.info.name, parameter.value);
}

// ---- The run

void PluginManager::leaveOut(std::string_view prefix) {
  for (Plugin& plugin : plugins_) plugin.isLeftOut |= plugin.name.starts_with(prefix);
}

void PluginManager::instantiate() {
  areCreated_ = true;
  offered_.EnableRevisionErrors("You need a newer release of the tool to work with this plugin.\n");
  if (auto* components = eslapi::obtain<ComponentRegistry>(&simulation_)) registerAs(offered_, components);
  for (Plugin& plugin : plugins_) {
    if (plugin.isLeftOut) continue;
    const bool isCreated = attempt("loading", plugin.file, [&] { instantiate(plugin); });
    if (isCreated && isVerbose()) std::cout << "Registering plug-in '" << plugin.name << "'." << std::endl;
  }
}

void PluginManager::instantiate(Plugin& plugin) {
  std::vector<eslapi::KUMOParameterValue_t> values;
  for (const auto& [info, text, isFixed] : plugin.parameters) {
    std::string fault;
    const auto description = ParameterInfo::of(info);
    auto value = isFixed ? parseSetting(description, text, fault) : parseValue(description, text, fault);
    if (!value) {
      if (warnOfParameter) {
        warnOfParameter("'" + info.name.str() + "': invalid parameter value: '" + text +
                        "', default value will be used instead");
      }
      value = description.defaultValue;
    }
    values.push_back(description.record(*value));
    values.back().parameterID = info.id;
  }
  eslapi::KUInterface* const instance =
      plugin.factory.Instantiate(plugin.name.c_str(), values.size(), values.data());
  if (!instance) {
    throw Failure("Failed to instantiate plugin \"" + plugin.file + "\" instance \"" + plugin.instanceName +
                  "\".");
  }
  plugin.instance = eslapi::obtain<QTR::v0::PluginInstance>(instance);
  if (!plugin.instance) {
    throw Failure("Plugin \"" + plugin.file +
                  "\" does not implement PluginInstance interface of at least revision 1.\n"
                  "Please update the plugin to a newer version.");
  }
}

std::vector<std::pair<std::string, eslapi::KUMO*>> PluginManager::debugViews() {
  std::vector<std::pair<std::string, eslapi::KUMO*>> views;
  for (Plugin& plugin : plugins_) {
    auto* view = eslapi::obtain<eslapi::KUMO>(plugin.instance);
    auto* const parameters = eslapi::obtain<QTR::v0::ParameterInterface>(plugin.instance);
    if (!view && parameters) {
      if (isVerbose()) std::cout << "Adding KUMO interface for plugin " << plugin.name << std::endl;
      if (!plugin.parameterView) plugin.parameterView = std::make_unique<ParameterView>(*parameters);
      view = plugin.parameterView.get();
    }
    if (!view) continue;
    views.emplace_back(plugin.name, view);
    if (isVerbose()) std::cout << "Adding plug-in '" << plugin.name << "' as target." << std::endl;
  }
  return views;
}

eslapi::KUMOReturn_t PluginManager::tell(QTR::v0::PluginInstance& plugin, PluginPhase phase) {
  auto* const phased = eslapi::obtain<QTR::v1::PluginInstance>(&plugin);
  if (phased && phase == kPhases[0])
    if (const auto status = phased->SetSimulationPhases(kPhases)) return status;
  if (phased && phased->IsPhaseSupported(phase)) return phased->RegisterSimulationPhase(&offered_, phase);
  return phase == PluginPhase::RegisterInstances ? plugin.RegisterSimulation(&offered_)
                                                 : eslapi::KUMO_STATUS_OK;
}

bool PluginManager::enter(PluginPhase phase) {
  if (auto* traces = ComponentRegistry::obtain<KTTraceManager>(&simulation_, "qtrRegistry"))
    registerAs(offered_, traces);
  bool isGood = true;
  for (Plugin& plugin : plugins_) {
    if (!plugin.instance) continue;
    isGood &= attempt("registering", plugin.file, [&] {
      if (const auto status = tell(*plugin.instance, phase)) {
        throw Failure("RegisterSimulation() call of plugin instance \"" + plugin.name + "\" returned error " +
                      nameOf(status) + ".");
      }
      if (isVerbose())
        std::cout << "Successfully registered plugin \"" << plugin.name << "\" with simulation." << std::endl;
    });
  }
  if (!isGood) std::cerr << "Error in plugin detected, aborting." << std::endl;
  return isGood;
}

void PluginManager::release(std::string_view prefix) {
  for (Plugin& plugin : plugins_) {
    if (!plugin.name.starts_with(prefix)) continue;
    if (auto* const instance = std::exchange(plugin.instance, nullptr))
      attempt("running", plugin.file, [&] { instance->Release(); });
  }
}

}  // namespace kt
