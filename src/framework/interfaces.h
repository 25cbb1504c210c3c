// How components, the engine, debuggers and plug-ins find each other: interfaces looked up by name and
// revision.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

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

  /// This object as one of its interfaces; null when it has no such interface or only an older revision.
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

/// Interfaces by name. It doesn't own them.
class KUInterfaceRegistry final : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUInterfaceRegistry";
  static constexpr uint32_t revision = 0;
  using Visitor = std::function<void(const std::string& name, uint32_t revision)>;

  explicit KUInterfaceRegistry(std::string registryName);
  KUInterfaceRegistry(const KUInterfaceRegistry&) = delete;
  KUInterfaceRegistry& operator=(const KUInterfaceRegistry&) = delete;

  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override;
  /// Replaces an entry of the same or an older revision; never a newer one.
  void RegisterInterface(const char* name, uint32_t revision, KUInterface* interface);
  void UnregisterInterface(const char* name);
  void EnumerateInterfaces(const Visitor& visitor) const;
  const char* GetRegistryName() const { return registryName_.c_str(); }
  /// From now on a request for a newer revision than there is prints a message that ends with `hint`.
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

class Component;

/// The well-known objects of a simulation by name: "scheduler", "kumoSimulation", "qtrRegistry".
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
  /// The new count of users of the component; 0 when there is no such component.
  virtual uint32_t addUseCount(const char* name, int32_t delta) = 0;

  /// An interface of a named component, or null and in `errorText` the reason. `from` leads to the registry.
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
  /// With an owner, requests for interfaces go to the owner.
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

/// A model that has to be driven by itself while the simulation runs, steps or stops.
class ControlTarget {
 public:
  virtual ~ControlTarget() = default;
  /// Both answer whether the model has started.
  virtual bool run() = 0;
  virtual bool step(uint32_t count) = 0;
  /// Asks it to stop at its next debug point. True when that takes time: it will halt later, and say so.
  virtual bool debug_stop() = 0;
  /// Whether it stands at a debug point.
  virtual bool is_debuggable() = 0;
};

/// What a component is given of the simulation that it lives in. This base serves components without one.
class SimulationContext {
 public:
  virtual ~SimulationContext() = default;

  // For models that are control targets; one that has registered lives until the simulation ends.
  virtual void registerControlTarget(ControlTarget&, const std::string& /*instance*/) {}
  virtual void controlTargetHalted(ControlTarget&, bool /*atDebugPoint*/) {}
  /// Lets the simulation run while this target takes so many steps.
  virtual void stepControlTarget(ControlTarget&, uint32_t /*count*/) {}

  /// The engine as the component that offers the ports "kumoExec" and "simExec".
  virtual Component* getSimulationEngine() { return nullptr; }
  virtual eslapi::KUInterfaceRegistry* getGlobalInterface() { return nullptr; }
};

/// Whether the program is the platform's own, not a simulation that includes it.
void setStandalonePlatform();
bool isStandalonePlatform();

}  // namespace kt
