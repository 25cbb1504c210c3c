// For plug-ins that give the processor model something to use, such as the cost of instructions. See
// components/performance_plugins.h.
#pragma once

#include <cstdio>
#include <iostream>
#include <stdexcept>
#include <string>

#include "components/performance_plugins.h"
#include "foundations/version.h"
#include "plugins/plugin.h"

namespace kt {

/// Offers its `create` to the model, or does nothing if no model takes an `I`. The created object mustn't
/// throw during the run: that would end the processor.
template <class I>
class FactoryPlugin : public GenericPlugin, public FactoryPluginInterface<I>::Factory {
 protected:
  /// Prints a message for users on standard output.
  void notice(const std::string& text) { std::cout << title() << ": " << text << std::endl; }
  virtual std::string title() { return GetName(); }

  void attachToSimulation() override {
    auto* const component = components().getComponent(I::name);
    if (!component) return;
    auto* const receiver = eslapi::obtain<FactoryPluginInterface<I>>(component);
    if (!receiver) fail(std::string("Simulation ") + I::name + " is not compatible");
    int32_t major = 0, minor = 0, patch = 0;
    std::sscanf(kProductVersion, "%d.%d.%d", &major, &minor, &patch);
    if (!receiver->registerFactory(*this, major, minor, patch))
      fail(std::string("Failed to register factory through ") + I::name);
  }

 private:
  [[noreturn]] void fail(const std::string& text) { throw std::runtime_error(title() + ": ERROR - " + text); }
};

}  // namespace kt
