// Where the plug-ins dock that refine the processor's timing.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "components/performance_plugins.h"
#include "core.h"

namespace pexim {

/// Registers itself in the simulation under the names of the plug-ins' interfaces, uses what they offer, and
/// gives everything back at its end, which must come before theirs.
class Performance {
 public:
  /// `instanceName` is the processor's, as users write it.
  Performance(Core& core, std::string instanceName, kt::ComponentRegistry& simulation);
  ~Performance();

 private:
  /// Accepts one plug-in of a kind, of the product's own version.
  template <class I>
  class Receiver final : public kt::FactoryPluginInterface<I> {
   public:
    Receiver(kt::ComponentRegistry& simulation, std::function<void(std::unique_ptr<I>)> use);
    ~Receiver() override { simulation_.unregisterComponent(I::name); }
    bool registerFactory(kt::FactoryPluginInterface<I>::Factory& factory, int32_t major, int32_t minor,
                         int32_t patch) override;

   private:
    kt::ComponentRegistry& simulation_;
    const std::function<void(std::unique_ptr<I>)> use_;
    bool taken_ = false;
  };

  void use(std::unique_ptr<kt::CPIPluginInterface> plugin);

  Core& core_;
  const std::string instanceName_;
  std::unique_ptr<kt::CPIPluginInterface> cycles_;
  kt::CpiPluginHandlerInterface* cyclesOfCore_ = nullptr;
  Receiver<kt::CPIPluginInterface> cyclesReceiver_;
};

}  // namespace pexim
