// Connects plug-ins that refine the processor's timing, or prefetch into its caches.
#pragma once

#include <memory>
#include <string>

#include "cache_tags.h"
#include "components/performance_plugins.h"
#include "core.h"
#include "foundations/text.h"
#include "foundations/version.h"
#include "trace/event_source.h"

namespace pexim {

enum class Cache : uint8_t { Instructions, Data };
enum class Reason : uint8_t { Miss, Prefetch };
/// Reports each line that is loaded into a cache.
using LineSource = kt::EventSource<uint32_t, Cache, Reason>;

/// The core that a plug-in refines.
struct RefinedCore {
  Core& core;
  std::string instanceName;  // as users write it
  LineSource& lines;
};

/// Lets a plug-in say how many cycles each instruction takes.
class InstructionCosts {
 public:
  InstructionCosts(const RefinedCore& refined, std::unique_ptr<kt::CPIPluginInterface> plugin);
  ~InstructionCosts();

 private:
  Core& core_;
  const std::unique_ptr<kt::CPIPluginInterface> plugin_;
  kt::CpiPluginHandlerInterface* const handler_;
};

/// Shows a plug-in every access to memory, and the cache into which it can prefetch. Devices aren't cached.
class DataCache final : kt::DataPrefetchMemoryInterface {
 public:
  DataCache(const RefinedCore& refined, std::unique_ptr<kt::DataPrefetchPluginInterface> plugin);
  ~DataCache() override;

 private:
  uint32_t cacheLevels() override { return 1; }
  bool isPresent(uint64_t address, uint64_t, uint32_t) override { return tags_.holds(address); }
  void prefetch(uint64_t address, uint64_t, uint32_t) override;

  const RefinedCore refined_;
  CacheTags tags_;
  const std::unique_ptr<kt::DataPrefetchPluginInterface> plugin_;
  std::unique_ptr<kt::DataPrefetchHandlerInterface> handler_;
};

/// The same for instruction fetches.
class InstructionCache final : kt::InstPrefetchFetchInterface {
 public:
  InstructionCache(const RefinedCore& refined, std::unique_ptr<kt::InstPrefetchPluginInterface> plugin);
  ~InstructionCache() override;

 private:
  void fetched(const Core::Fetch& fetch);
  bool isPresent(uint64_t address, uint32_t) override { return tags_.holds(address); }
  void prefetch(uint64_t address, uint32_t) override;

  const RefinedCore refined_;
  CacheTags tags_;
  const std::unique_ptr<kt::InstPrefetchPluginInterface> plugin_;
  kt::InstPrefetchHandlerInterface* handler_;
  Core::Fetch last_{};
  uint64_t instructions_ = 0;  // that had run at the last fetch
  uint32_t traps_ = 0;         // until then
};

/// Is registered in the simulation under the name of the interface `I`, and creates an `Adapter` for the
/// first plug-in that offers one and has the simulator's own version. Plug-ins only find the last processor
/// of a board, which passes them on.
template <class I, class Adapter>
class PluginReceiver final : public kt::FactoryPluginInterface<I> {
 public:
  PluginReceiver(const RefinedCore& refined, kt::ComponentRegistry& simulation)
      : refined_(refined),
        simulation_(simulation),
        previous_(eslapi::obtain<kt::FactoryPluginInterface<I>>(simulation.getComponent(I::name))) {
    simulation_.registerComponent(I::name, this);
  }
  ~PluginReceiver() override { simulation_.unregisterComponent(I::name); }

  bool registerFactory(typename kt::FactoryPluginInterface<I>::Factory& factory, int32_t major, int32_t minor,
                       int32_t patch) override {
    if (adapter_ || kt::formatText("%d.%d.%d", major, minor, patch) != kt::kProductVersion) return false;
    if (previous_) previous_->registerFactory(factory, major, minor, patch);
    if (auto plugin = factory.create()) adapter_ = std::make_unique<Adapter>(refined_, std::move(plugin));
    return true;
  }

 private:
  const RefinedCore refined_;
  kt::ComponentRegistry& simulation_;
  kt::FactoryPluginInterface<I>* const previous_;  // that of another processor
  std::unique_ptr<Adapter> adapter_;
};

/// All three receivers. They must end before the plug-ins do, because they give back what belongs to these.
struct Performance {
  Performance(const RefinedCore& core, kt::ComponentRegistry& simulation)
      : costs(core, simulation), data(core, simulation), instructions(core, simulation) {}

  PluginReceiver<kt::CPIPluginInterface, InstructionCosts> costs;
  PluginReceiver<kt::DataPrefetchPluginInterface, DataCache> data;
  PluginReceiver<kt::InstPrefetchPluginInterface, InstructionCache> instructions;
};

}  // namespace pexim
