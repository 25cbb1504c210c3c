// Objects that plug-ins and components share by name, for as long as the simulation or anybody needs them.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "framework/interfaces.h"

namespace kt {

/// The simulation's component "SingletonRegistry". It destroys itself with its last hold: one belongs to the
/// simulation, and each object that somebody uses is another. What nobody uses then is disposed of.
///
///   auto* shared = kt::SingletonRegistry::obtain(simulation);
///   if (!shared->lookup("heat", true)) shared->registerObject("heat", &heat, std::make_unique<EndHeat>());
///   ...
///   shared->release("heat");
class SingletonRegistry final : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "kt.SingletonRegistry";
  static constexpr uint32_t revision = 0;

  /// Ends an object that was registered with it.
  class Disposer {
   public:
    virtual ~Disposer() = default;
    virtual void dispose() = 0;
  };

  /// The simulation's registry; whoever asks first makes it. `simulation` leads to the component registry.
  /// Null when there is none.
  static SingletonRegistry* obtain(KUInterface* simulation);
  /// Gives back the simulation's own hold, once, at its end. Nothing when nobody has asked for the registry.
  static void dropHold(KUInterface* simulation);

  /// Enters an object, in place of an earlier one of that name, with one user.
  void registerObject(const std::string& name, void* object, std::unique_ptr<Disposer> disposer);
  /// Null when there is none; otherwise the caller is another user of it, if he wants to be.
  void* lookup(const std::string& name, bool addReference);
  /// One user less. The object stays, also without any.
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
  int holds_ = 1;
};

}  // namespace kt
