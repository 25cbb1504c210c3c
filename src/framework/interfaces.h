// How components, the engine, debuggers and plug-ins find each other: interfaces looked up by name and
// revision.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#ifndef __GXX_RTTI
#error "Please build without -fno-rtti: the simulator checks the types of the interfaces that it gets."
#endif

namespace scx {
class SimulationEngine;
}

namespace eslapi {

/// The root of every interface. An interface class adds its operations and two constants, `name` and
/// `revision`.
class KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUInterface";
  static constexpr uint32_t revision = 0;

  virtual ~KUInterface() = default;

  /// Returns the object's interface of this name; null if it has none, or only an older revision.
  virtual KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) = 0;
};

/// `object` as interface `T`, or null.
template <typename T>
T* obtain(KUInterface* object) {
  return object ? dynamic_cast<T*>(object->ObtainInterface(T::name, T::revision, nullptr)) : nullptr;
}

/// The body of ObtainInterface for an object that implements the interfaces `First` and `Others`.
template <typename First, typename... Others, typename Object>
KUInterface* answerAs(Object* object, const char* name, uint32_t minRevision, uint32_t* actualRevision) {
  KUInterface* found = nullptr;
  auto offer = [&](const char* offered, uint32_t revision, KUInterface* interface) {
    if (found || minRevision > revision || std::string_view(offered) != name) return;
    if (actualRevision) *actualRevision = revision;
    found = interface;
  };
  if (!name) return nullptr;
  offer(First::name, First::revision, static_cast<First*>(object));
  (offer(Others::name, Others::revision, static_cast<Others*>(object)), ...);
  offer(KUInterface::name, KUInterface::revision, static_cast<First*>(object));
  return found;
}

/// Finds interfaces by name. It doesn't own them.
class KUInterfaceRegistry final : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUInterfaceRegistry";
  static constexpr uint32_t revision = 0;
  using Visitor = std::function<void(const std::string& name, uint32_t revision)>;

  explicit KUInterfaceRegistry(std::string registryName);
  KUInterfaceRegistry(const KUInterfaceRegistry&) = delete;
  KUInterfaceRegistry& operator=(const KUInterfaceRegistry&) = delete;

  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override;
  /// Replaces an entry of the same or an older revision, but never a newer one.
  void RegisterInterface(const char* name, uint32_t revision, KUInterface* interface);
  void UnregisterInterface(const char* name);
  void EnumerateInterfaces(const Visitor& visitor) const;
  const char* GetRegistryName() const { return registryName_.c_str(); }
  /// From now on, a request for too new a revision prints a message that ends with `hint`.
  void EnableRevisionErrors(std::string hint);

 private:
  struct Entry {
    uint32_t revision;
    KUInterface* interface;
  };
  std::string registryName_;
  std::map<std::string, Entry, std::less<>> entries_;
  bool revisionErrors_ = false;
  std::string revisionHint_;
};

template <typename T>
void registerAs(KUInterfaceRegistry& registry, T* interface) {
  registry.RegisterInterface(T::name, T::revision, interface);
}

}  // namespace eslapi

namespace kt {

/// As a parameter, it makes the sizes of objects a part of a function's symbol. So plug-ins that hold such
/// objects, and were built when these had other sizes, fail to load instead of crashing the program.
template <size_t... sizes>
struct ForSizes {};

class Component;

/// Finds the well-known objects of a simulation by name: "scheduler", "kumoSimulation", "qtrRegistry".
class ComponentRegistry : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "kt.ComponentRegistry";
  static constexpr uint32_t revision = 0;
  using Visitor = std::function<void(const std::string& name, eslapi::KUInterface* component)>;

  virtual eslapi::KUInterface* getComponent(const char* name) = 0;
  virtual void registerComponent(const char* name, eslapi::KUInterface* component) = 0;
  virtual void unregisterComponent(const char* name) = 0;
  virtual void enumerateComponents(const Visitor& visitor) = 0;
  /// Keeps the component out of enumerations; it is still found by name.
  virtual void hideComponent(const char* name) = 0;
  /// Changes the number of the component's users. Returns the new number, or 0 if there is no such component.
  virtual uint32_t addUseCount(const char* name, int32_t delta) = 0;

  /// Returns an interface of a named component. If there is none, returns null and sets `errorText` to the
  /// reason. `from` must provide the registry.
  static eslapi::KUInterface* obtainComponentInterface(eslapi::KUInterface* from, const char* componentName,
                                                       const char* interfaceName, uint32_t minRevision,
                                                       uint32_t* actualRevision = nullptr,
                                                       const char** errorText = nullptr);
  template <typename T>
  static T* obtain(eslapi::KUInterface* from, const char* componentName, const char** errorText = nullptr) {
    return dynamic_cast<T*>(
        obtainComponentInterface(from, componentName, T::name, T::revision, nullptr, errorText));
  }
};

class SimpleComponentRegistry final : public ComponentRegistry {
 public:
  /// If there is an owner, requests for interfaces go there.
  explicit SimpleComponentRegistry(eslapi::KUInterfaceRegistry* owner = nullptr) : owner_(owner) {}

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override;
  eslapi::KUInterface* getComponent(const char* name) override;
  void registerComponent(const char* name, eslapi::KUInterface* component) override;
  void unregisterComponent(const char* name) override;
  void enumerateComponents(const Visitor& visitor) override;
  void hideComponent(const char* name) override;
  uint32_t addUseCount(const char* name, int32_t delta) override;

 private:
  struct Entry {
    eslapi::KUInterface* component;
    bool visible = true;
    uint32_t useCount = 0;
  };
  Entry* find(const char* name);

  eslapi::KUInterfaceRegistry* owner_;
  std::map<std::string, Entry, std::less<>> components_;
};

/// A model that has to be told separately to run, step or stop with the simulation.
class ControlTarget {
 public:
  virtual ~ControlTarget() = default;
  /// Both return whether the model has started.
  virtual bool run() = 0;
  virtual bool step(uint32_t count) = 0;
  /// Asks the model to stop at its next debug point. If it returns true, it stops later, and then calls
  /// controlTargetHalted().
  virtual bool debug_stop() = 0;
  /// Whether the model has stopped at a debug point.
  virtual bool is_debuggable() = 0;
};

/// What a component can use of its simulation. This base class serves components without one.
class SimulationContext {
 public:
  virtual ~SimulationContext() = default;

  // For models that are control targets. A registered one must exist until the simulation ends.
  virtual void registerControlTarget(ControlTarget&, const std::string& /*instance*/) {}
  virtual void controlTargetHalted(ControlTarget&, bool /*atDebugPoint*/) {}
  /// Lets the simulation run while this target takes `count` steps.
  virtual void stepControlTarget(ControlTarget&, uint32_t /*count*/) {}

  /// The engine, a component with the ports "kumoExec" and "simExec".
  virtual Component* getSimulationEngine() { return nullptr; }
  virtual eslapi::KUInterfaceRegistry* getGlobalInterface() { return nullptr; }
};

/// Whether the platform runs in its own program, and not in a simulation that embeds it.
void setStandalonePlatform();
bool isStandalonePlatform();

}  // namespace kt
