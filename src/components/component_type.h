// One description per component type, and the component that is built from it. A device type is written once:
//
//   class Beeper final : public kt::WroughtComponent {
//    public:
//     static const kt::ComponentType& type();
//     using WroughtComponent::WroughtComponent;
//    private:
//     void start(uint32_t ticks);
//     uint32_t toneEnded();
//     tq::Bus tqbus;
//     kt::Signal done;
//     kt::TimerControl timer;
//     int64_t volume;
//     uint32_t pitch = 440;
//   };
//
//   const kt::ComponentType& Beeper::type() {
//     static const kt::ComponentType type{
//         .name = "Beeper", .description = "Tone generator",
//         .parameters = {{"volume", &Beeper::volume, 5, {0, 10}, "Loudness of a tone"}},
//         .ports = {{"tqbus", &Beeper::tqbus}, {"done", &Beeper::done}},
//         .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}},
//                      {"timer", kt::ClockTimer::type()}},
//         .wires = {{"tqbus", "busslave.tqbus_s"}, {&Beeper::timer, "timer.timer_control"},
//                   {"timer.timer_callback", &Beeper::toneEnded}},
//         .registers = {{0x00, "PITCH", &Beeper::pitch, "Tone in hertz"},
//                       {0x04, "START", kt::writes(&Beeper::start), "Length of the tone in ticks"}},
//         .make = kt::make<Beeper>};
//     return type;
//   }
//
// From it follow the construction, the parameter listing, the debugger's view and the registers on the bus.
#pragma once

#include <array>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

#include "framework/component.h"
#include "trace/component_trace.h"

namespace eslapi {
struct KUMOParameterInfo_t;
}

namespace cp {
class Files;
class SerializationInterface;
}  // namespace cp

namespace kt {

class KUMOBase;
struct ComponentType;
struct PortRow;
struct Child;
struct Wire;
struct AddressRange;

/// What a component is created from.
struct Creation {
  const ComponentType& type;
  std::string fullName;  // the parent's path, ':' and the instance name
  SimulationContext* context = nullptr;
  Params params = {};
};

template <class P>
PortRow ownPort(std::string name, uint32_t count = 0);

/// The component that a description is built into. A device derives from it and adds its behaviour.
/// Parameters have their values, and ports and children are there, from `onBuilt` on.
class WroughtComponent : public Component {
 public:
  explicit WroughtComponent(const Creation& creation);
  ~WroughtComponent() override;

  const ComponentType& componentType() const { return type_; }
  std::string getProperty(const std::string& name) const override;

  ComponentTrace trace;

 protected:
  virtual void onBuilt() {}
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
  template <class P>
  friend PortRow ownPort(std::string name, uint32_t count);

  void build(const Params& params);
  void buildChild(const Child& row, const Params& params);
  void connect(const Wire& wire);

  const ComponentType& type_;
  std::vector<std::unique_ptr<Port>> ownPorts_;
  std::unique_ptr<KUMOBase> debugView_;
  std::unique_ptr<eslapi::KUInterface> checkpoint_;
};

// ---- Parameters

/// A number whose text is hexadecimal in listings, with at least so many digits.
struct Hex {
  int64_t number;
  int digits = 1;
};

/// The value of a parameter, as a number and as the text that listings show.
struct ParameterValue {
  int64_t number = 0;
  std::string text;

  ParameterValue() = default;
  template <std::integral T>
  ParameterValue(T value) : number(static_cast<int64_t>(value)), text(std::to_string(value)) {
    if constexpr (std::is_same_v<T, bool>) text = value ? "true" : "false";
  }
  ParameterValue(Hex value);
  ParameterValue(const char* value) : text(value) {}
  ParameterValue(std::string value) : text(std::move(value)) {}
};

struct Range {
  int64_t min = std::numeric_limits<int64_t>::min();
  int64_t max = std::numeric_limits<int64_t>::max();
};

enum class Change { AtStart, AtRunTime };

/// A parameter as users see it. The id belongs to the name, whatever component has it.
struct ParameterInfo {
  enum class Kind : uint32_t { Text = 1, Bool = 2, Integer = 3 };

  std::string name;
  Kind kind = Kind::Integer;
  ParameterValue defaultValue;
  Range range;  // of integers; others have the full range
  std::string description;
  Change change = Change::AtStart;

  uint32_t id() const;
  /// As debuggers and listings get it.
  eslapi::KUMOParameterInfo_t record() const;
  /// The value that a text stands for, within the range.
  ParameterValue parse(const std::string& text) const;
  ParameterValue clamp(ParameterValue value) const;
};

/// The id of a parameter name; 0xFFFFFFFF for the empty name.
uint32_t parameterId(const std::string& name);

/// A row {name, member, default, [range,] description [, Change::AtRunTime]} for members of `Owner` or a
/// class derived from it.
template <class Owner>
struct ParameterOf : ParameterInfo {
  /// For a value that isn't a member: `get` and `set` are to follow.
  explicit ParameterOf(ParameterInfo info) : ParameterInfo(std::move(info)) {}
  template <class C, class T>
  ParameterOf(std::string name, T C::*member, ParameterValue defaultValue, Range range,
              std::string description, Change change = Change::AtStart)
      : ParameterInfo{std::move(name),        kindOf<T>(), std::move(defaultValue), range,
                      std::move(description), change} {
    get = [member](const Owner& owner) -> ParameterValue { return static_cast<const C&>(owner).*member; };
    set = [member](Owner& owner, const ParameterValue& value) {
      T& field = static_cast<C&>(owner).*member;
      if constexpr (std::is_same_v<T, std::string>) {
        field = value.text;
      } else {
        field = static_cast<T>(value.number);
      }
    };
  }
  template <class C, class T>
  ParameterOf(std::string name, T C::*member, ParameterValue defaultValue, std::string description,
              Change change = Change::AtStart)
      : ParameterOf(std::move(name), member, std::move(defaultValue), Range{}, std::move(description),
                    change) {}

  std::function<ParameterValue(const Owner&)> get;
  std::function<void(Owner&, const ParameterValue&)> set;

 private:
  template <class T>
  static constexpr Kind kindOf() {
    if constexpr (std::is_same_v<T, std::string>) return Kind::Text;
    if constexpr (std::is_same_v<T, bool>) return Kind::Bool;
    return Kind::Integer;
  }
};
using Parameter = ParameterOf<WroughtComponent>;

// ---- Ports

/// A row {name, member} for a port or an array of ports, or `ownPort<Protocol>(name, [count])` for a port
/// that only passes calls on and needs no member.
struct PortRow {
  template <class C, std::derived_from<Port> P>
  PortRow(std::string name, P C::*member)
      : name(std::move(name)), publish([member](WroughtComponent& component, const std::string& name) {
          component.publishPeerPort(name, static_cast<C&>(component).*member);
        }) {}
  template <class C, std::derived_from<Port> P, size_t count>
  PortRow(std::string name, std::array<P, count> C::*member)
      : name(std::move(name)), publish([member](WroughtComponent& component, const std::string& name) {
          uint32_t index = 0;
          for (P& port : static_cast<C&>(component).*member) component.publishPeerPort(name, index++, port);
        }) {}
  PortRow(std::string name, std::function<void(WroughtComponent&, const std::string&)> publish)
      : name(std::move(name)), publish(std::move(publish)) {}

  std::string name;
  std::function<void(WroughtComponent&, const std::string& name)> publish;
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
  /// The value of the parent's own parameter.
  template <class C, class T>
  requires(!std::is_function_v<T>) Setting(std::string name, T C::*member)
      : name(std::move(name)), value([member](const WroughtComponent& parent) -> ParameterValue {
          return static_cast<const C&>(parent).*member;
        }) {}
  /// Computed from the parent: `[](const Board& board) { return board.size * 2; }`.
  template <class F>
  requires requires { &F::operator(); }
  Setting(std::string name, F compute) : Setting(std::move(name), &F::operator(), compute) {}

  std::string name;  // "parameter", or "grandchild.parameter"
  std::function<ParameterValue(const WroughtComponent& parent)> value;
  /// For `unlessGiven`: what users see in place of the child's own default, range and description.
  struct Shown {
    ParameterValue defaultValue;
    std::optional<Range> range;
    std::string description;
  };
  std::optional<Shown> shown;

 private:
  template <class F, class R, class C>
  Setting(std::string name, R (F::*)(const C&) const, F compute)
      : name(std::move(name)), value([compute](const WroughtComponent& parent) -> ParameterValue {
          return compute(static_cast<const C&>(parent));
        }) {}
};

/// A child's parameter that stays with the user, with another default and, where given, another range and
/// text.
Setting unlessGiven(std::string name, ParameterValue defaultValue, std::optional<Range> range = {},
                    std::string description = {});

/// A row {instance name, type, settings}.
struct Child {
  Child(std::string name, const ComponentType& type, std::vector<Setting> settings = {})
      : name(std::move(name)), type(&type), settings(std::move(settings)) {}

  std::string name;
  const ComponentType* type;
  std::vector<Setting> settings;
};

// ---- Wires

/// One end of a wire: a path, "port" or "child.port", a member port, or a member function that implements the
/// port's behaviour of the same signature. "irq[*]" stands for all elements of an array, "irq[4..7]" for
/// some, "dma{0..3}" for names that end in a number; the member function then gets the index as its first
/// argument.
struct WireEnd {
  using Bind = std::function<bool(WroughtComponent&, Port&, std::optional<uint32_t> index)>;

  WireEnd(const char* path) : path(path) {}
  WireEnd(std::string path) : path(std::move(path)) {}
  template <class C, std::derived_from<Port> P>
  WireEnd(P C::*member)
      : port([member](WroughtComponent& component) -> Port& { return static_cast<C&>(component).*member; }) {}
  template <class C, class R, class... A>
  WireEnd(R (C::*method)(A...)) : bind(bindMethod(method)) {}

  std::string path;
  std::function<Port&(WroughtComponent&)> port;
  Bind bind;

 private:
  template <class C, class R, class... A>
  static Bind bindMethod(R (C::*method)(A...)) {
    return [method](WroughtComponent& component, Port& port, std::optional<uint32_t> index) {
      C& self = static_cast<C&>(component);
      if (index && bindIndexed(self, method, port, *index)) return true;
      return bindTo<R(A...)>(port, [&self, method](A... arguments) -> R {
        return (self.*method)(std::forward<A>(arguments)...);
      });
    };
  }
  template <class C, class R, class... A>
  static bool bindIndexed(C& self, R (C::*method)(uint32_t, A...), Port& port, uint32_t index) {
    return bindTo<R(A...)>(port, [&self, method, index](A... arguments) -> R {
      return (self.*method)(index, std::forward<A>(arguments)...);
    });
  }
  template <class C, class Method>
  static bool bindIndexed(C&, Method, Port&, uint32_t) {
    return false;
  }

  template <class Signature, class F>
  static bool bindTo(Port& port, F function) {
    Connector<Signature>* fitting = nullptr;
    for (ConnectorBase* behaviour : port.behaviours()) {
      auto* connector = dynamic_cast<Connector<Signature>*>(behaviour);
      if (!connector) continue;
      if (fitting) return false;  // which one is meant?
      fitting = connector;
    }
    if (fitting) fitting->addBinding(std::move(function));
    return fitting != nullptr;
  }
};

/// A row {source, target}: the source port is connected to the target port.
struct Wire {
  WireEnd from;
  WireEnd to;
};

/// A row {decoder, first, last, target [, first address that the target sees]}: traffic of a bus decoder to
/// the range goes to the target port. Later rows win.
struct AddressRange {
  std::string decoder;
  uint64_t first;
  uint64_t last;
  std::string target;
  uint64_t targetFirst = 0;
};

// ---- Registers

/// How a register is read and written: a member, or member functions.
struct RegisterAccess {
  using Read = std::function<uint64_t(WroughtComponent&)>;
  using Write = std::function<void(WroughtComponent&, uint64_t)>;

  RegisterAccess(Read read, Write write) : read(std::move(read)), write(std::move(write)) {}
  template <class C, std::integral T>
  RegisterAccess(T C::*member)
      : read(
            [member](WroughtComponent& component) -> uint64_t { return static_cast<C&>(component).*member; }),
        write([member](WroughtComponent& component, uint64_t value) {
          static_cast<C&>(component).*member = static_cast<T>(value);
        }) {}

  Read read;    // empty: reads 0
  Write write;  // empty: ignores writes
};

template <class C, class T>
requires(!std::is_function_v<T>) RegisterAccess reads(T C::*member) {
  return {RegisterAccess(member).read, {}};
}
template <class C, class R>
RegisterAccess reads(R (C::*read)()) {
  return {[read](WroughtComponent& component) -> uint64_t { return (static_cast<C&>(component).*read)(); },
          {}};
}
template <class C, class R>
RegisterAccess reads(R (C::*read)() const) {
  return {[read](WroughtComponent& component) -> uint64_t { return (static_cast<C&>(component).*read)(); },
          {}};
}
template <class C, class T>
RegisterAccess writes(void (C::*write)(T)) {
  return {{}, [write](WroughtComponent& component, uint64_t value) {
            (static_cast<C&>(component).*write)(static_cast<T>(value));
          }};
}
/// Different ways to read and to write: `readsWrites(&Uart::readData, &Uart::writeData)`.
template <class Reader, class Writer>
RegisterAccess readsWrites(Reader reader, Writer writer) {
  return {reads(reader).read, writes(writer).write};
}
inline RegisterAccess constant(uint64_t value) {
  return {[value](WroughtComponent&) { return value; }, {}};
}

/// A row {offset, name, access, description}, for the bus and for the debugger.
struct Register {
  Register(uint32_t offset, std::string name, RegisterAccess access, std::string description,
           uint32_t bits = 32)
      : offset(offset),
        name(std::move(name)),
        access(std::move(access)),
        description(std::move(description)),
        bits(bits) {}

  uint32_t offset;
  std::string name;
  RegisterAccess access;
  std::string description;
  uint32_t bits;
};

// ---- The type

template <class C>
std::unique_ptr<WroughtComponent> make(const Creation& creation) {
  return std::make_unique<C>(creation);
}

struct ComponentType {
  std::string name;
  std::string description = {};
  std::string kind = "Peripheral";
  std::string version = "11.14.24";
  std::string debugVersion = {};  // for debuggers, where it isn't the same
  std::string documentationFile = {};
  std::string loadfileExtension = {};
  bool executesSoftware = false;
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

  const Parameter* findParameter(std::string_view name) const;
};

/// A component that a type describes, itself or somewhere inside it, with the parameters that users can set.
struct DescribedInstance {
  std::string path;  // empty for the component itself
  const ComponentType* type;
  std::vector<ParameterInfo> parameters;
};
std::vector<DescribedInstance> describeInstances(const ComponentType& type);

/// A port that a composite passes on to its children or to others; with a count, an array of them.
template <class P>
PortRow ownPort(std::string name, uint32_t count) {
  return {std::move(name), [count](WroughtComponent& component, const std::string& name) {
            for (uint32_t index = 0; index < std::max(count, 1u); ++index) {
              Port& port = *component.ownPorts_.emplace_back(std::make_unique<P>());
              if (count) {
                component.publishPeerPort(name, index, port);
              } else {
                component.publishPeerPort(name, port);
              }
            }
          }};
}

}  // namespace kt
