#include "runtime/sorel_plugin.h"

#include <iostream>
#include <span>

#include "debug/sorel/instantiation.h"
#include "debug/sorel/parameter_text.h"
#include "runtime/report_handler.h"

namespace scx {

using namespace sorel;

namespace {

/// Whether users give the parameter as text. The plug-in's description of the parameter says how to convert
/// it. Only plain integers are given as numbers.
bool isText(const ResourceInfo& parameter) {
  return parameter.isString() || parameter.type == "numericFp" || !parameter.enums.empty() ||
         parameter.bitWidth > 64;
}

/// The value of a text. Returns nothing if the parameter doesn't accept it.
std::optional<SorelValue> valueOf(const std::string& text, const ResourceInfo& parameter) {
  const auto value = parameterValueFromText(text, parameter);
  if (!value) return {};
  InstantiationResult check;
  InstantiationContext(check, {parameter}, {{parameter.name, *value}}, parameter.name);
  return check.success ? value : std::nullopt;
}

int64_t firstOf(const Words& words) { return words.empty() ? 0 : static_cast<int64_t>(words[0]); }

/// Calls a function of an instance. If the instance doesn't have it, returns `otherwise`.
template <class Result>
Result callOr(Result otherwise, SorelInstance& caller, uint64_t id, const char* function,
              const Members& args = {}) {
  try {
    return caller.call<Result>(id, function, args);
  } catch (const SorelErrorException&) {
    return otherwise;
  }
}

}  // namespace

/// Some libraries can't create plug-ins: they only register instances.
SorelPluginFactory::SorelPluginFactory(SorelInstance& engine, const std::string& path) : engine_(engine) {
  SorelValueMap function;
  function["name"] = "plugin_instantiate";
  const Members question{{"functions", std::vector{function}}};
  for (const auto& instance : engine.call<std::vector<InstanceInfo>>(0, "plugin_load", {{"path", path}})) {
    const uint64_t id = instance.instId;
    if (!callOr(false, engine, id, "instance_checkFunctionSupport", question)) continue;
    factories_.push_back(id);
    if (parameters_.empty())
      parameters_ = callOr(parameters_, engine, id, "plugin_getInstantiationParameterInfo");
  }
}

eslapi::KUMOReturn_t SorelPluginFactory::GetParameterInfos(eslapi::KUMOParameterInfo_t* infos) {
  for (uint32_t id = 0; id < parameters_.size(); ++id) {
    const ResourceInfo& parameter = parameters_[id];
    const ParameterInfo details = parameter.parameterInfo.value_or(ParameterInfo{});
    infos[id] = {.id = id,
                 .name = parameter.name,
                 .dataType = isText(parameter)         ? eslapi::KUMO_PARAM_STRING
                             : parameter.bitWidth == 1 ? eslapi::KUMO_PARAM_BOOL
                                                       : eslapi::KUMO_PARAM_INT,
                 .description = parameter.description,
                 .isRunTime = !details.initOnly,
                 .minValue = firstOf(details.min),
                 .maxValue = firstOf(details.max),
                 .defaultValue = firstOf(details.defaultData),
                 .defaultString = defaultTextOf(parameter)};
  }
  return eslapi::KUMO_STATUS_OK;
}

eslapi::KUInterface* SorelPluginFactory::Instantiate(const char* instanceName, uint32_t count,
                                                     const eslapi::KUMOParameterValue_t* values) {
  std::vector<InstantiationParameterValue> given;
  for (const auto& value : std::span(values, count)) {
    const ResourceInfo& parameter = parameters_.at(value.parameterID);
    if (!isText(parameter)) {
      given.push_back({parameter.name, Words{static_cast<uint64_t>(value.intValue)}});
      continue;
    }
    const std::string text = value.stringValue.str();
    if (const auto converted = valueOf(text, parameter)) {
      given.push_back({parameter.name, *converted});
    } else {
      getReportHandler().warning("parameter error",
                                 "'%s.%s': invalid parameter value: '%s', default value will be used instead",
                                 instanceName, parameter.name.c_str(), text.c_str());
    }
  }
  for (const uint64_t factory : factories_) {
    const auto result = engine_.call<InstantiationResult>(
        factory, "plugin_instantiate", {{"instName", std::string(instanceName)}, {"paramValues", given}});
    for (const InstantiationMessage& message : result.errors) {
      std::cerr << (message.severity == "warning" ? "Warning: " : "Error: ") << instanceName
                << (message.parameterName.empty() ? "" : "." + message.parameterName) << ": "
                << message.message << std::endl;
    }
    if (!result.success) return nullptr;
  }
  return &instance_;
}

}  // namespace scx
