#include "components/component_type.h"

#include <algorithm>
#include <stdexcept>

#include "components/checkpoint.h"
#include "components/usage_report.h"
#include "components/view/component_kumo.h"

namespace kt {

namespace {

std::string below(const std::string& path, const std::string& name) {
  return path.empty() ? name : path + "." + name;
}

[[noreturn]] void fail(const Component& component, const std::string& what) {
  throw std::runtime_error(component.getHierarchicalName() + ": " + what);
}

}  // namespace

Setting unlessGiven(std::string name, ParameterValue defaultValue, std::optional<Limits> limits,
                    std::string description) {
  Setting setting(std::move(name), defaultValue);
  setting.shown = {std::move(defaultValue), limits, std::move(description)};
  return setting;
}

const Parameter* ComponentType::findParameter(std::string_view name) const {
  auto found = std::ranges::find(parameters, name, &Parameter::name);
  return found == parameters.end() ? nullptr : &*found;
}

std::unique_ptr<WroughtComponent> ComponentType::instantiate(const std::string& fullName,
                                                             SimulationContext* context,
                                                             Params params) const {
  if (isReported) reportAnalytics(context, "ZurnIP", name);
  const Creation creation{*this, fullName, context, std::move(params)};
  auto component = make ? make(creation) : kt::make<WroughtComponent>(creation);
  component->build(creation.params);
  return component;
}

std::vector<DescribedInstance> describeInstances(const ComponentType& type) {
  std::vector<DescribedInstance> all{{"", &type, {type.parameters.begin(), type.parameters.end()}}};
  for (const Child& child : type.children) {
    for (DescribedInstance& instance : describeInstances(*child.type)) {
      std::vector<ParameterInfo> visible;
      for (ParameterInfo& parameter : instance.parameters) {
        auto setting =
            std::ranges::find(child.settings, below(instance.path, parameter.name), &Setting::name);
        if (setting != child.settings.end()) {
          if (!setting->shown) continue;
          parameter.defaultValue = setting->shown->defaultValue;
          if (setting->shown->limits) parameter.limits = *setting->shown->limits;
          if (!setting->shown->description.empty()) parameter.description = setting->shown->description;
        }
        visible.push_back(std::move(parameter));
      }
      const std::string path = instance.path.empty() ? child.name : child.name + "." + instance.path;
      all.push_back({path, instance.type, std::move(visible)});
    }
  }
  return all;
}

WroughtComponent::WroughtComponent(const Creation& creation)
    : Component(creation.fullName, creation.context),
      trace(nullptr, {relativeInstancePath(), creation.type.name, creation.type.version}),
      type_(creation.type) {
  bufferMessages();
}

WroughtComponent::~WroughtComponent() = default;

std::unique_ptr<KUMOBase> WroughtComponent::makeDebugView() { return std::make_unique<ComponentKUMO>(*this); }

std::string WroughtComponent::getProperty(const std::string& name) const {
  const std::pair<const char*, std::string> properties[] = {
      {"component_name", type_.name},
      {"component_type", type_.kind},
      {"description", type_.description},
      {"documentation_file", type_.documentationFile},
      {"executes_software", type_.executesSoftware ? "1" : "0"},
      {"loadfile_extension", type_.loadfileExtension},
      {"version", type_.version},
      {"default_view", "auto"},
      {"dso_safe", "1"},
      {"expose_extern_sub_component_kumo", "1"},
      {"has_implicit_clk_in", "1"},
      {"has_kumo", "1"},
      {"deprecated", "0"},
      {"hidden", "0"},
      {"is_single_stepped", "0"},
      {"resources_are_public", "0"},
  };
  auto found = std::ranges::find(properties, name, [](const auto& property) { return property.first; });
  return found == std::end(properties) ? "" : found->second;
}

void WroughtComponent::build(const Params& params) {
  for (const Parameter& parameter : type_.parameters) {
    std::string text, fault;
    std::optional<ParameterValue> value;
    // An empty text stands for the default of a number.
    if (params[parameter.name].getText(text) &&
        !(text.empty() && parameter.kind != ParameterInfo::Kind::Text))
      value = parameter.parseWithin(text, fault);
    if (!fault.empty()) {
      printMessage(MessageLevel::Warning, "%s: parameter %s: %s: '%s'; the default is used instead",
                   relativeInstancePath().c_str(), parameter.name.c_str(), fault.c_str(), text.c_str());
    }
    parameter.set(*this, value ? *value : parameter.clamp(parameter.defaultValue));
  }
  for (const PortRow& port : type_.ports) port.publish(*this, port.name);
  for (const Child& child : type_.children) buildChild(child, params.getChildParams(child.name));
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
  checkpoint_ = std::make_unique<cp::Checkpoint>(type_.name, &trace, std::move(serialize));
  debugView_->further = checkpoint_.get();
}

void WroughtComponent::buildChild(const Child& row, const Params& given) {
  Params params = given;
  for (const Setting& setting : row.settings) {
    if (setting.shown && params.has(setting.name)) continue;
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
  way->connectTo(*target);
}

}  // namespace kt
