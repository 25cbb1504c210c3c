// Objects that plug-ins and components share by name, for as long as the simulation or anybody needs them.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "framework/interfaces.h"

namespace kt {

/// The simulation's component "SingletonRegistry". When the simulation has ended and none of the registered
/// objects is in use any more, it disposes of them and destroys itself.
///
///   auto* shared = kt::SingletonRegistry::obtain(simulation);
///   if (!shared->lookup("heat", true)) shared->registerObject("heat", &heat, std::make_unique<EndHeat>());
///   ...
///   shared->release("heat");
class SingletonRegistry final : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "kt.SingletonRegistry";
  static constexpr uint32_t revision = 0;

  /// Destroys the object that was registered with it.
  class Disposer {
   public:
    virtual ~Disposer() = default;
    virtual void dispose() = 0;
  };

  /// Returns the simulation's registry, and creates it on first use. `simulation` must provide the component
  /// registry; otherwise, returns null.
  static SingletonRegistry* obtain(KUInterface* simulation);
  /// Call this once, when the simulation ends. Does nothing if there is no registry.
  static void dropHold(KUInterface* simulation);

  /// Registers an object with one user. It replaces an earlier object of that name.
  void registerObject(const std::string& name, void* object, std::unique_ptr<Disposer> disposer);
  /// Returns the object, or null if there is none. With `addReference`, the caller becomes another user.
  void* lookup(const std::string& name, bool addReference);
  /// Removes one user. The object stays registered, even without users.
  void release(const std::string& name);

  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override {
    return interfaces_.ObtainInterface(name, minRevision, actualRevision);
  }

 private:
  struct Entry {
    void* object = nullptr;
    int users = 0;
    std::unique_ptr<Disposer> disposer;
  };

  explicit SingletonRegistry(ComponentRegistry& owner);
  ~SingletonRegistry() override;
  void dropHold();

  ComponentRegistry& owner_;
  eslapi::KUInterfaceRegistry interfaces_{"SingletonRegistry"};
  std::mutex mutex_;
  std::map<std::string, Entry> entries_;
  int holds_ = 1;  // one by the simulation, and one by each object that is in use
};

}  // namespace kt
