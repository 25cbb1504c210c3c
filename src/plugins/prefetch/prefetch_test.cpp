#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "components/performance_plugins.h"
#include "plugins/built_in.h"
#include "plugins/plugin_manager.h"

namespace kt {
namespace {

using Addresses = std::vector<uint64_t>;

/// A processor model that takes a plug-in, and a cache that never loses a line.
template <class I>
struct Model final : FactoryPluginInterface<I>, DataPrefetchMemoryInterface, InstPrefetchFetchInterface {
  explicit Model(const char* plugin, const PluginManager::Settings& settings = {}) {
    components.registerComponent(I::name, this);
    manager.builtIn = builtInPlugins();
    manager.load("<<internal><" + std::string(plugin) + ">>", settings);
    manager.instantiate();
    EXPECT_TRUE(manager.enter(QTR::PluginPhase::RegisterInstances));
  }

  bool registerFactory(FactoryPluginInterface<I>::Factory& factory, int32_t, int32_t, int32_t) override {
    use = factory.create();
    return true;
  }

  bool holds(uint64_t address) const { return lines.contains(address / 64); }
  void fetch(uint64_t address) {
    lines.insert(address / 64);
    fetched.push_back(address);
  }
  uint32_t cacheLevels() override { return 1; }
  bool isPresent(uint64_t address, uint64_t, uint32_t) override { return holds(address); }
  bool isPresent(uint64_t address, uint32_t) override { return holds(address); }
  void prefetch(uint64_t address, uint64_t, uint32_t) override { fetch(address); }
  void prefetch(uint64_t address, uint32_t) override { fetch(address); }

  SimpleComponentRegistry components;
  PluginManager manager{components};
  std::unique_ptr<I> use;
  std::set<uint64_t> lines;
  Addresses fetched;
};

TEST(Prefetch, DataFollowsMissesAtRegularDistances) {
  struct Case {
    const char* what;
    PluginManager::Settings settings;
    Addresses misses;
    Addresses fetched;
  };
  const Case cases[] = {
      {"lines in a row", {}, {0x1000, 0x1040, 0x1080}, {0x10c0, 0x1100, 0x1140, 0x1180}},
      {"downwards", {}, {0x1f00, 0x1e80, 0x1e00}, {0x1d80, 0x1d00, 0x1c80, 0x1c00}},
      {"the end of a region", {}, {0x1f00, 0x1f40, 0x1f80}, {0x1fc0}},
      {"too far apart", {}, {0x1000, 0x1100, 0x1200}, {}},
      {"at changing distances", {}, {0x1000, 0x1040, 0x10c0}, {}},
      {"too many misses", {}, {0x1000, 0x1040, 0x1080, 0x5000}, {}},
      {"no detector", {{"lfb_entries", "0"}}, {0x1000, 0x1040, 0x1080}, {}},
      {"no streams", {{"pf_count", "0"}}, {0x1000, 0x1040, 0x1080}, {}},
      {"one prefetch each", {{"pf_initial_number", "1"}}, {0x1000, 0x1040, 0x1080}, {0x10c0}},
  };
  for (const auto& [what, settings, misses, fetched] : cases) {
    Model<DataPrefetchPluginInterface> model("DataPrefetch", settings);
    ASSERT_TRUE(model.use->matches(0, 0, 0));
    const std::unique_ptr<DataPrefetchHandlerInterface> handler(model.use->createHandler(model));
    handler->reset();
    model.lines.insert(0);
    for (const uint64_t address : misses) handler->access(0, 0, address, 0);
    for (int i = 0; i < 8; ++i) handler->access(0, 0, 0x10, 0);  // hits give time for prefetches
    EXPECT_EQ(model.fetched, fetched) << what;
  }
  EXPECT_FALSE(Model<DataPrefetchPluginInterface>("DataPrefetch", {{"cores", "2"}}).use->matches(0, 0, 0));
}

TEST(Prefetch, InstructionsComeBeforeTheyRun) {
  Model<InstPrefetchPluginInterface> model("InstPrefetch");
  InstPrefetchHandlerInterface* const handler = model.use->createHandler(model, 2, 0, 64);
  const auto fetchesAt = [&](uint64_t address, uint64_t next, bool jumps) {
    model.fetched.clear();
    handler->instructionFetch(address, 0, next, 1, jumps, false, 0);
    return model.fetched;
  };
  EXPECT_EQ(fetchesAt(0x80000000, 0x80000004, false), (Addresses{0x80000004, 0x80000044, 0x80000084}));
  EXPECT_EQ(fetchesAt(0x80000004, 0x80000102, true), (Addresses{0x80000102, 0x80000142, 0x80000182}));
  EXPECT_EQ(fetchesAt(0x80000102, 0x80000004, true), Addresses{}) << "everything is already in the cache";
  EXPECT_EQ(fetchesAt(0x800000c8, 0x800000cc, false), (Addresses{0x800000c4})) << "the skipped line";
  handler->release();
}

}  // namespace
}  // namespace kt
