#include "components/component_type.h"

#include <algorithm>
#include <stdexcept>

#include "components/checkpoint.h"
#include "components/domains.h"
#include "components/usage_report.h"
#include "components/view/component_kumo.h"
#include "foundations/text.h"

namespace kt {

namespace {

[[noreturn]] void fail(const Component& component, const std::string& what) {
  throw std::runtime_error(component.getHierarchicalName() + ": " + what);
}

}  // namespace

Setting unlessGiven(std::string name, ParameterValue defaultValue, std::optional<Limits> limits,
                    std::optional<std::string> description) {
  Setting setting(std::move(name), defaultValue);
  setting.shown = {std::move(defaultValue), limits, std::move(description)};
  return setting;
}

bool ComponentType::takes(std::string_view parameter) const {
  for (const Child& child : children)
    if (parameter.starts_with(child.name + "."))
      return child.type->takes(parameter.substr(child.name.size() + 1));
  return parameters.empty() || std::ranges::find(parameters, parameter, &Parameter::name) != parameters.end();
}

std::unique_ptr<WroughtComponent> ComponentType::instantiate(const std::string& fullName,
                                                             SimulationContext* context,
                                                             Params params) const {
  if (isReported) reportAnalytics(context, "ZurnIP", name);
  const Creation creation{*this, fullName, context, std::move(params)};
  if (!make) throw std::runtime_error(fullName + ": the type \"" + name + "\" has no `make`");
  auto component = make(creation);
  component->build(creation.params);
  return component;
}

std::vector<ParameterInfo> ComponentType::parameterInfos() const {
  std::vector<ParameterInfo> infos(parameters.begin(), parameters.end());
  if (!firstParameterId) return infos;
  for (uint32_t i = 0; i < infos.size(); ++i) {
    infos[i].fixedId = *firstParameterId + i;
    if (infos[i].kind == ParameterInfo::Kind::Bool) infos[i].limits = {0, 1};
    if (infos[i].kind == ParameterInfo::Kind::Text) infos[i].limits = {0, 0};
  }
  return infos;
}

bool Child::shows(ParameterInfo& parameter, const std::string& path) const {
  const auto setting = std::ranges::find(settings, childName(path, parameter.name), &Setting::name);
  if (setting == settings.end()) return true;
  if (!setting->shown) return false;
  parameter.defaultValue = setting->shown->defaultValue;
  if (setting->shown->limits) parameter.limits = *setting->shown->limits;
  if (setting->shown->description) parameter.description = *setting->shown->description;
  return true;
}

std::vector<DescribedInstance> describeInstances(const ComponentType& type) {
  std::vector<DescribedInstance> all;
  if (type.exposure != Exposure::Traces) all.push_back({"", &type, type.parameterInfos()});
  for (const Child& child : type.children) {
    for (DescribedInstance& instance : describeInstances(*child.type)) {
      std::erase_if(instance.parameters,
                    [&](ParameterInfo& parameter) { return !child.shows(parameter, instance.path); });
      instance.path = childName(child.name, instance.path);
      all.push_back(std::move(instance));
    }
  }
  return all;
}

WroughtComponent::WroughtComponent(const Creation& creation)
    : Component(creation.fullName, creation.context),
      trace({relativeInstancePath(), creation.type.name, creation.type.version}),
      type_(creation.type) {
  bufferMessages();
}

WroughtComponent::~WroughtComponent() = default;

std::unique_ptr<KUMOBase> WroughtComponent::makeDebugView() { return std::make_unique<ComponentKUMO>(*this); }

std::optional<std::string> WroughtComponent::findProperty(std::string_view name) const {
  using Row = std::pair<std::string_view, std::string_view>;
  const Row rows[] = {
      {"component_name", type_.name},
      {"component_type", type_.kind},
      {"debugger_name", ""},
      {"debugger_start_command", ""},
      {"default_view", "auto"},
      {"deprecated", "0"},
      {"description", type_.description},
      {"documentation_file", type_.documentationFile},
      {"dso_safe", "1"},
      {"executes_software", type_.executesSoftware ? "1" : "0"},
      {"expose_extern_sub_component_kumo", "1"},
      {"factory_namespace", ""},
      {"has_implicit_clk_in", "1"},
      {"has_kumo", "1"},
      {"hidden", "0"},
      {"hwversion", ""},
      {"icon_file", ""},
      {"ip_provider", ""},
      {"is_single_stepped", "0"},
      {"loadfile_extension", type_.loadfileExtension},
      {"mtdomains", ""},
      {"mtdomains_tool_config", ""},
      {"package", ""},
      {"resources_are_public", "0"},
      {"small_icon_file", ""},
      {"variant", ""},
      {"version", type_.version},
  };
  const auto own = std::ranges::find(type_.properties, name, &std::pair<std::string, std::string>::first);
  if (own != type_.properties.end()) return own->second;
  const auto row = std::ranges::find(rows, name, &Row::first);
  return row == std::end(rows) ? std::nullopt : std::optional<std::string>(row->second);
}

void WroughtComponent::build(const Params& params) {
  for (const Parameter& parameter : type_.parameters) {
    std::string text, fault;
    std::optional<ParameterValue> value;
    // For numbers, an empty text means the default.
    if (params[parameter.name].getText(text) &&
        !(text.empty() && parameter.kind != ParameterInfo::Kind::Text))
      value = parameter.parseClamped(text, fault);
    if (!fault.empty()) {
      printMessage(MessageLevel::Warning, "parameter %s: %s: '%s'; the default is used instead",
                   parameter.name.c_str(), fault.c_str(), text.c_str());
    }
    parameter.set(*this, value ? *value : parameter.clamp(parameter.defaultValue));
  }
  if (!type_.properties.empty()) {
    const std::string faults =
        checkDomains(getProperty("mtdomains"), getProperty("mtdomains_tool_config"), params);
    if (!faults.empty()) sendMessage(getHierarchicalName() + ": " + faults, MessageLevel::Error);
  }
  for (const Child& child : type_.children) buildChild(child, params.getChildParams(child.name));
  for (const PortRow& port : type_.ports) port.publish(*this, port.name);  // some of them are a child's
  for (const Wire& wire : type_.wires) connect(*this, wire);
  for (const AddressRange& range : type_.addressRanges) map(range);
  debugView_ = makeDebugView();
  registerKUMO("", debugView_.get());
  onBuilt();
}

void WroughtComponent::resetSelf(int level) {
  for (const auto* list : {&type_.registers, &type_.unlistedRegisters}) {
    for (const Register& row : *list) {
      if (row.atReset) row.access.store(*this, *row.atReset, ~uint64_t{0});
    }
  }
  onReset(level);
}

void WroughtComponent::keepInCheckpoints(
    std::function<void(cp::SerializationInterface& state, const cp::Files& files)> serialize) {
  if (!debugView_) fail(*this, "keepInCheckpoints is called before onBuilt");
  checkpoint_ = std::make_unique<cp::Checkpoint>(type_.name, &trace, std::move(serialize));
  debugView_->additionalInterface = checkpoint_.get();
}

void WroughtComponent::buildChild(const Child& row, const Params& given) {
  if (findChild(row.name)) fail(*this, "there are two children \"" + row.name + "\"");
  Params params = given;
  for (const Setting& setting : row.settings) {
    if (setting.shown && params.has(setting.name)) continue;
    if (!row.type->takes(setting.name))
      fail(*this, "there is no parameter \"" + childName(row.name, setting.name) + "\" to set");
    const ParameterValue value = setting.value(*this);
    params[setting.name] = value.text;
  }
  addChild(row.type->instantiate(getHierarchicalName() + ":" + row.name, getContext(), std::move(params)));
}

void WroughtComponent::map(const AddressRange& range) {
  auto* decoder = dynamic_cast<AddressMapControl*>(lookupPort(range.decoder + ".tqbus_m_range"));
  if (!decoder) fail(*this, "there is no bus decoder \"" + range.decoder + "\"");
  Port* target = lookupPort(range.target);
  if (!target) fail(*this, "there is no port \"" + range.target + "\" for a range of " + range.decoder);
  Port* way = decoder->mapRange(range.first, range.last, range.targetFirst, 0);
  if (!way) fail(*this, range.decoder + " refuses a range for \"" + range.target + "\"");
  connect(*this, *way, *target);
}

}  // namespace kt
