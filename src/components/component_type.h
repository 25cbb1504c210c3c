// One description per component type, and the component that is built from it: construction, parameter
// listing, registers on the bus and the debugger's view follow from the type's table.
//
// A whole device to copy stands in peripherals/example_device_test.cpp. The rows of the tables are told in
// parameter.h, register.h and wire.h; children and address ranges stand here.
//
// Compilers refuse a table as a whole. They name the wrong row when its type stands before the braces, as in
// `kt::Register{0x04, ...}`.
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

/// The component that a description is built into. A device derives from it and adds its behaviour.
/// Parameters have their values, and ports and children are there, from `onBuilt` on.
class WroughtComponent : public Component {
 public:
  explicit WroughtComponent(const Creation& creation);
  ~WroughtComponent() override;

  const ComponentType& componentType() const { return type_; }
  std::string getProperty(const std::string& name) const override { return findProperty(name).value_or(""); }
  /// Nothing for a name that there isn't.
  std::optional<std::string> findProperty(std::string_view name) const;
  /// For ports that a table makes.
  Port& keep(std::unique_ptr<Port> port) { return *ownPorts_.emplace_back(std::move(port)); }

  ComponentTrace trace;

 protected:
  virtual void onBuilt() {}
  /// Registers that have a reset value get it, then `onReset` follows.
  void resetSelf(int level) override;
  /// For the wire of a reset input.
  void resetInput(Signal::State state) {
    if (state == Signal::State::Set) resetSelf(0);
  }
  /// For what a table can't say; call it from `onBuilt`.
  void map(const AddressRange& range);
  /// What debuggers see. It exists from `onBuilt` on; `makeDebugView` gives another one than the type
  /// describes.
  KUMOBase& debugView() { return *debugView_; }
  virtual std::unique_ptr<KUMOBase> makeDebugView();
  /// Puts the component's state into checkpoints; components/checkpoint.h shows how it is told. Call it from
  /// `onBuilt`.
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

/// What a parent decides about a child's parameter. A plain row {name, value} forces the value, a constant or
/// one that follows from the parent, and so hides the parameter from users. `unlessGiven` changes the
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

/// A child's parameter that stays with the user, with another default and, where given, other limits and
/// another text.
Setting unlessGiven(std::string name, ParameterValue defaultValue, std::optional<Limits> limits = {},
                    std::optional<std::string> description = {});

/// A row {instance name, type, settings}.
struct Child {
  Child(std::string name, const ComponentType& type, std::vector<Setting> settings = {})
      : name(std::move(name)), type(&type), settings(std::move(settings)) {}

  /// Lets the parent change what users see of a parameter, of the child or at a path below it. False when it
  /// hides the parameter.
  bool shows(ParameterInfo& parameter, const std::string& path) const;

  std::string name;
  const ComponentType* type;
  std::vector<Setting> settings;
};

// ---- Address ranges

/// A row {decoder, first, last, target [, first address that the target sees]}: traffic of a bus decoder to
/// the range goes to the target port. Later rows win.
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
  Listed,  // their parameters to users, and no more
  Traces
};

struct ComponentType {
  std::string name;
  std::string description = {};
  std::string kind = "Peripheral";
  std::string version = "11.14.24";
  std::string debugVersion = {};  // for debuggers, where it isn't the same
  std::string documentationFile = {};
  std::string loadfileExtension = {};
  bool executesSoftware = false;
  bool isReported = false;  // each use of it, see usage_report.h
  /// Those that don't follow from the fields above; see WroughtComponent::findProperty.
  std::vector<std::pair<std::string, std::string>> properties = {};
  Exposure exposure = Exposure::Full;
  /// For types that number their parameters by place, from here on. Debuggers can't change these parameters,
  /// and find no register "ETFR".
  std::optional<uint32_t> firstParameterId = {};
  std::vector<Parameter> parameters = {};
  std::vector<PortRow> ports = {};
  std::vector<Child> children = {};
  std::vector<Wire> wires = {};
  std::vector<AddressRange> addressRanges = {};
  std::vector<Register> registers = {};
  /// Registers that answer on the bus but would only crowd a debugger's list, such as identification words.
  std::vector<Register> unlistedRegisters = {};
  /// `kt::make<Class>`; a type without behaviour of its own needs none.
  std::unique_ptr<WroughtComponent> (*make)(const Creation&) = nullptr;

  /// Builds the component with its children and wires. A fault in the description, such as a port that
  /// doesn't exist, is a std::runtime_error that names it.
  std::unique_ptr<WroughtComponent> instantiate(const std::string& fullName,
                                                SimulationContext* context = nullptr,
                                                Params params = {}) const;

  /// Whether a parent can set the parameter, "parameter" or "child.parameter". A type without a list reads
  /// what it is given by itself.
  bool takes(std::string_view parameter) const;
  /// The parameters as users see them, before parents have their say.
  std::vector<ParameterInfo> parameterInfos() const;
};

/// A component that a type describes, itself or somewhere inside it, with the parameters that users can set.
/// Those with nothing to show are left out.
struct DescribedInstance {
  std::string path;  // empty for the component itself
  const ComponentType* type;
  std::vector<ParameterInfo> parameters;
};
std::vector<DescribedInstance> describeInstances(const ComponentType& type);

}  // namespace kt
