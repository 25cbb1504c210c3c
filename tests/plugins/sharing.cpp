// Two of these plug-ins share a number by its name. Each adds 1 to it, and the last one to end disposes of
// it.
#include <iostream>

#include "framework/singleton_registry.h"
#include "plugins/plugin.h"

namespace {

constexpr const char* kName = "sharing.number";

struct Number final : kt::SingletonRegistry::Disposer {
  void dispose() override { std::cout << "Disposed of " << value << std::endl; }
  int value = 0;
};

struct Sharing final : kt::GenericPlugin {
  void attachToSimulation() override {
    auto& shared = *kt::SingletonRegistry::obtain(&components());
    void* number = shared.lookup(kName, true);
    if (!number) {
      auto made = std::make_unique<Number>();
      number = made.get();
      shared.registerObject(kName, number, std::move(made));
    }
    ++static_cast<Number*>(number)->value;
  }
  void simulationEnded() override { kt::SingletonRegistry::obtain(&components())->release(kName); }
};

}  // namespace

extern "C" eslapi::KUInterface* GetKUInterface() {
  static kt::GenericPluginFactory<Sharing> factory{"SHARING", {}};
  return &factory;
}
