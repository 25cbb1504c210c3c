#include "components/component_type.h"

#include <algorithm>
#include <stdexcept>

#include "components/checkpoint.h"
#include "components/view/component_kumo.h"
#include "framework/ports.h"
#include "framework/text.h"

namespace kt {

namespace {

/// The text of a wire's end: "name[*]" stands for all elements, "name[4..7]" and "name{4..7}" for some.
class PathPattern {
 public:
  explicit PathPattern(const std::string& path) : before_(path) {
    for (size_t open = path.find_first_of("[{"); open != path.npos;
         open = path.find_first_of("[{", open + 1)) {
      const size_t close = path.find_first_of("]}", open);
      if (close == path.npos) return;
      const std::string inside = path.substr(open + 1, close - open - 1);
      const size_t dots = inside.find("..");
      if (inside != "*" && dots == inside.npos) continue;
      isArray_ = true;
      const bool bracketed = path[open] == '[';
      before_ = path.substr(0, open + bracketed);
      after_ = path.substr(close + !bracketed);
      if (dots != inside.npos) {
        first_ = std::stoul(inside);
        last_ = std::stoul(inside.substr(dots + 2));
      }
      return;
    }
  }
  bool isArray() const { return isArray_; }
  uint32_t index(uint32_t step) const { return first_ + step; }
  /// Whether an array has no more elements: the range is over, or, for "[*]", the port isn't there.
  bool endsAt(uint32_t step, bool found) const {
    return isArray_ && step > 0 && (last_ ? index(step) > *last_ : !found);
  }
  std::string element(uint32_t step) const {
    return isArray_ ? before_ + std::to_string(index(step)) + after_ : before_;
  }

 private:
  std::string before_;
  std::string after_;
  bool isArray_ = false;
  uint32_t first_ = 0;
  std::optional<uint32_t> last_;
};

std::string below(const std::string& path, const std::string& name) {
  return path.empty() ? name : path + "." + name;
}

[[noreturn]] void fail(const Component& component, const std::string& what) {
  throw std::runtime_error(component.getHierarchicalName() + ": " + what);
}

}  // namespace

ParameterValue::ParameterValue(Hex value)
    : number(value.number),
      text(formatText("0x%0*llX", value.digits, static_cast<unsigned long long>(value.number))) {}

uint32_t ParameterInfo::id() const { return parameterId(name); }

eslapi::KUMOParameterInfo_t ParameterInfo::record() const {
  return {.id = id(),
          .name = name,
          .dataType = static_cast<eslapi::KUMOParameterType_t>(kind),
          .description = description,
          .isRunTime = change == Change::AtRunTime,
          .minValue = range.min,
          .maxValue = range.max,
          .defaultValue = defaultValue.number,
          .defaultString = defaultValue.text};
}

ParameterValue ParameterInfo::clamp(ParameterValue value) const {
  if (kind != Kind::Integer || range.max < range.min) return value;
  const int64_t clamped = std::clamp(value.number, range.min, range.max);
  return clamped == value.number ? value : ParameterValue(clamped);
}

ParameterValue ParameterInfo::parse(const std::string& text) const {
  const Params given{{name, text}};
  const Params::Entry entry = given[name];
  switch (kind) {
    case Kind::Text:
      return text;
    case Kind::Bool:
      return static_cast<bool>(entry);
    case Kind::Integer:
      break;
  }
  return clamp(text.empty() ? defaultValue
                            : ParameterValue(static_cast<int64_t>(static_cast<uint64_t>(entry))));
}

Setting unlessGiven(std::string name, ParameterValue defaultValue, std::optional<Range> range,
                    std::string description) {
  Setting setting(std::move(name), defaultValue);
  setting.shown = {std::move(defaultValue), range, std::move(description)};
  return setting;
}

const Parameter* ComponentType::findParameter(std::string_view name) const {
  auto found = std::ranges::find(parameters, name, &Parameter::name);
  return found == parameters.end() ? nullptr : &*found;
}

std::unique_ptr<WroughtComponent> ComponentType::instantiate(const std::string& fullName,
                                                             SimulationContext* context,
                                                             Params params) const {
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
          if (setting->shown->range) parameter.range = *setting->shown->range;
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
    std::string text;
    const bool given = params[parameter.name].getText(text);
    parameter.set(*this, given ? parameter.parse(text) : parameter.clamp(parameter.defaultValue));
  }
  for (const PortRow& port : type_.ports) port.publish(*this, port.name);
  for (const Child& child : type_.children) buildChild(child, params.getChildParams(child.name));
  for (const Wire& wire : type_.wires) connect(wire);
  for (const AddressRange& range : type_.addressRanges) map(range);
  debugView_ = makeDebugView();
  registerKUMO("", debugView_.get());
  onBuilt();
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

void WroughtComponent::connect(const Wire& wire) {
  const PathPattern from(wire.from.path), to(wire.to.path);
  auto portAt = [this](const WireEnd& end, const PathPattern& pattern, uint32_t step) -> Port* {
    if (end.bind) return nullptr;
    return end.port ? &end.port(*this) : lookupPort(pattern.element(step));
  };
  for (uint32_t step = 0;; ++step) {
    Port* source = portAt(wire.from, from, step);
    Port* target = portAt(wire.to, to, step);
    // Two arrays must end together.
    const bool sourceEnds = from.endsAt(step, source), targetEnds = to.endsAt(step, target);
    if ((sourceEnds || targetEnds) && (sourceEnds || !from.isArray()) && (targetEnds || !to.isArray()))
      return;
    const bool missesSource = sourceEnds || (!source && !wire.from.bind);
    const bool missesTarget = targetEnds || (!target && !wire.to.bind);
    if (missesSource) fail(*this, "there is no port \"" + from.element(step) + "\" to connect from");
    if (missesTarget) fail(*this, "there is no port \"" + to.element(step) + "\" to connect to");
    if (source && target) {
      source->connectTo(*target);
    } else {
      const WireEnd& method = source ? wire.to : wire.from;
      const PathPattern& pattern = source ? from : to;
      Port& port = source ? *source : *target;
      const auto index = pattern.isArray() ? std::optional(pattern.index(step)) : std::nullopt;
      if (!method.bind(*this, port, index)) {
        fail(*this, "no single behaviour of the port \"" + port.getHierarchicalName() +
                        "\" fits the function that shall implement it");
      }
    }
    if (!from.isArray() && !to.isArray()) return;
  }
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
