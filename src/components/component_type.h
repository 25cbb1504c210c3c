// One description per component type, and the component that is built from it: construction, parameter
// listing, registers on the bus and the debugger's view follow from the type's table.
//
// peripherals/example_device_test.cpp is a complete device to copy. The rows of the tables are described in
// parameter.h, register.h and wire.h, those for children and address ranges below.
//
// If a row is wrong, compilers reject the whole table. They name the row if its type is written before the
// braces, as in `kt::Register{0x04, ...}`.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "components/parameter.h"
#include "components/register.h"
#include "components/wire.h"
#include "framework/component.h"
#include "framework/ports.h"
#include "trace/component_trace.h"

namespace cp {
class Files;
class SerializationInterface;
}  // namespace cp

namespace kt {

class KUMOBase;
struct ComponentType;
struct Child;
struct AddressRange;

/// What a component is created from.
struct Creation {
  const ComponentType& type;
  std::string fullName;  // the parent's path, ':' and the instance name
  SimulationContext* context = nullptr;
  Params params = {};
};

/// The component that is built from a description. A device derives from it and adds its behaviour. From
/// `onBuilt` on, parameters have their values, and ports and children exist.
class WroughtComponent : public Component {
 public:
  explicit WroughtComponent(const Creation& creation);
  ~WroughtComponent() override;

  const ComponentType& componentType() const { return type_; }
  std::string getProperty(const std::string& name) const override { return findProperty(name).value_or(""); }
  /// Empty if there is no such property.
  std::optional<std::string> findProperty(std::string_view name) const;
  /// Owns a port that a table has made.
  Port& keep(std::unique_ptr<Port> port) { return *ownPorts_.emplace_back(std::move(port)); }

  ComponentTrace trace;

 protected:
  virtual void onBuilt() {}
  /// Resets the registers that have a reset value, and then calls `onReset`.
  void resetSelf(int level) override;
  /// Connect a reset input to this.
  void resetInput(Signal::State state) {
    if (state == Signal::State::Set) resetSelf(0);
  }
  /// Adds a range that a table can't describe; call it from `onBuilt`.
  void map(const AddressRange& range);
  /// What debuggers see. It exists from `onBuilt` on. By default it follows from the type; override
  /// `makeDebugView` for a different one.
  KUMOBase& debugView() { return *debugView_; }
  virtual std::unique_ptr<KUMOBase> makeDebugView();
  /// Puts the component's state into checkpoints; components/checkpoint.h shows how to describe it. Call it
  /// from `onBuilt`.
  void keepInCheckpoints(
      std::function<void(cp::SerializationInterface& state, const cp::Files& files)> serialize);

 private:
  friend struct ComponentType;

  void build(const Params& params);
  void buildChild(const Child& row, const Params& params);

  const ComponentType& type_;
  std::vector<std::unique_ptr<Port>> ownPorts_;
  std::unique_ptr<KUMOBase> debugView_;
  std::unique_ptr<eslapi::KUInterface> checkpoint_;
};

// ---- Children

/// What a parent decides about a child's parameter. A plain row {name, value} fixes the value, a constant or
/// one computed from the parent, and hides the parameter from users. `unlessGiven` only changes the
/// default.
struct Setting {
  Setting(std::string name, ParameterValue value)
      : name(std::move(name)), value([value](const WroughtComponent&) { return value; }) {}
  template <class T>
  requires(std::convertible_to<T, ParameterValue> && !std::is_same_v<T, ParameterValue>)
      Setting(std::string name, T value)
      : Setting(std::move(name), ParameterValue(value)) {}
  /// The value of a parameter of the parent, or computed from it:
  /// `[](const Board& board) { return board.size * 2; }`.
  template <Member M>
  Setting(std::string name, M member)
      : name(std::move(name)), value([member](const WroughtComponent& parent) -> ParameterValue {
          return memberOf(parent, member);
        }) {}

  std::string name;  // "parameter", or "grandchild.parameter"
  std::function<ParameterValue(const WroughtComponent& parent)> value;
  /// For `unlessGiven`: what users see in place of the child's own default, limits and description.
  struct Shown {
    ParameterValue defaultValue;
    std::optional<Limits> limits;
    std::optional<std::string> description;
  };
  std::optional<Shown> shown;
};

/// A child's parameter that users can still set, but with a different default and, if given, different limits
/// and a different description.
Setting unlessGiven(std::string name, ParameterValue defaultValue, std::optional<Limits> limits = {},
                    std::optional<std::string> description = {});

/// A row {instance name, type, settings}.
struct Child {
  Child(std::string name, const ComponentType& type, std::vector<Setting> settings = {})
      : name(std::move(name)), type(&type), settings(std::move(settings)) {}

  /// Applies the parent's settings to what users see of a parameter, of the child or at a path below it.
  /// Returns false if the parent hides the parameter.
  bool shows(ParameterInfo& parameter, const std::string& path) const;

  std::string name;
  const ComponentType* type;
  std::vector<Setting> settings;
};

// ---- Address ranges

/// A row {decoder, first, last, target [, first address that the target sees]}: the bus decoder sends
/// accesses to this range to the target port. Later rows win.
struct AddressRange {
  std::string decoder;
  uint64_t first;
  uint64_t last;
  std::string target;
  uint64_t targetFirst = 0;
};

// ---- The type

template <class C>
std::unique_ptr<WroughtComponent> make(const Creation& creation) {
  return std::make_unique<C>(creation);
}

/// What a type's components show. All of them show their trace sources.
enum class Exposure {
  Full,
  Listed,  // only their parameters, and only to users, not to debuggers
  Traces   // nothing else
};

struct ComponentType {
  std::string name;
  std::string description = {};
  std::string kind = "Peripheral";
  std::string version = "11.14.24";
  std::string debugVersion = {};  // the one that debuggers see, if it differs
  std::string documentationFile = {};
  std::string loadfileExtension = {};
  bool executesSoftware = false;
  bool isReported = false;  // whether each use is reported, see usage_report.h
  /// Properties that don't follow from the fields above; see WroughtComponent::findProperty.
  std::vector<std::pair<std::string, std::string>> properties = {};
  Exposure exposure = Exposure::Full;
  /// For types that number their parameters by position: the first number. Debuggers can't change these
  /// parameters, and find no register "ETFR".
  std::optional<uint32_t> firstParameterId = {};
  std::vector<Parameter> parameters = {};
  std::vector<PortRow> ports = {};
  std::vector<Child> children = {};
  std::vector<Wire> wires = {};
  std::vector<AddressRange> addressRanges = {};
  std::vector<Register> registers = {};
  /// Registers that would only crowd a debugger's list, such as identification words.
  std::vector<Register> unlistedRegisters = {};
  /// `kt::make<Class>`, for the class that has the members in the rows. Every type needs one.
  std::unique_ptr<WroughtComponent> (*make)(const Creation&) = nullptr;

  /// Builds the component with its children and wires. Throws a std::runtime_error that names what is wrong
  /// in the description, such as a port that doesn't exist.
  std::unique_ptr<WroughtComponent> instantiate(const std::string& fullName,
                                                SimulationContext* context = nullptr,
                                                Params params = {}) const;

  /// Whether a parent can set the parameter, "parameter" or "child.parameter". A type without a list takes
  /// any, and reads them itself.
  bool takes(std::string_view parameter) const;
  /// The parameters as users see them, unless parents change them.
  std::vector<ParameterInfo> parameterInfos() const;
};

/// The component that a type describes, or one somewhere inside it, with the parameters that users can set.
/// Components with nothing to show are left out.
struct DescribedInstance {
  std::string path;  // empty for the component itself
  const ComponentType* type;
  std::vector<ParameterInfo> parameters;
};
std::vector<DescribedInstance> describeInstances(const ComponentType& type);

}  // namespace kt
