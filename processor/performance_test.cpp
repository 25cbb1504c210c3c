#include "performance.h"

#include <gtest/gtest.h>

#include "test_machine.h"

namespace pexim {
namespace {

using Receiver = kt::FactoryPluginInterface<kt::CPIPluginInterface>;

/// Every instruction takes three cycles.
struct ThreeCycles final : Receiver::Factory, kt::CpiPluginHandlerInterface {
  struct Plugin final : kt::CPIPluginInterface {
    explicit Plugin(ThreeCycles& owner) : owner(owner) {}
    ~Plugin() override { owner.log += "gone"; }
    bool LoadFile(const char*) override { return false; }
    kt::CpiPluginHandlerInterface* GetHandler(const char* instance, const char* type) override {
      owner.log += std::string(instance) + " " + type + " ";
      return &owner;
    }
    void ReleaseHandler(kt::CpiPluginHandlerInterface*) override { owner.log += "released "; }
    ThreeCycles& owner;
  };
  std::unique_ptr<kt::CPIPluginInterface> create() override { return std::make_unique<Plugin>(*this); }
  double ComputeCpi(uint32_t opcode, int32_t) override {
    asked = opcode;
    return 3;
  }
  uint32_t asked = 0;
  std::string log;
};

TEST(Performance, UsesOnePluginOfItsOwnVersion) {
  kt::SimpleComponentRegistry simulation;
  TestMachine machine;
  ThreeCycles plugin;
  {
    LineSource lines("LINE", "", {{"ADDRESS", ""}, {"CACHE", ""}, {"REASON", ""}});
    Performance performance({machine.core, "board.cpu0", lines}, simulation);
    auto* receiver = eslapi::obtain<Receiver>(simulation.getComponent(kt::CPIPluginInterface::name));
    ASSERT_TRUE(receiver);
    EXPECT_FALSE(receiver->registerFactory(plugin, 11, 14, 23));
    EXPECT_TRUE(receiver->registerFactory(plugin, 11, 14, 24));
    EXPECT_FALSE(receiver->registerFactory(plugin, 11, 14, 24));
    const uint32_t code[] = {0x4505};  // c.li a0, 1
    machine.load(code);
    const uint64_t before = machine.core.cycles();
    machine.core.step();
    EXPECT_EQ(machine.core.cycles() - before, 3u);
    EXPECT_EQ(plugin.asked, 0x00100513u);
  }
  EXPECT_EQ(plugin.log, "board.cpu0 ZURN_Pexim-K7 released gone");
  EXPECT_FALSE(simulation.getComponent(kt::CPIPluginInterface::name));
}

TEST(Performance, OffersAPluginToAllProcessors) {
  kt::SimpleComponentRegistry simulation;
  TestMachine machines[2];
  ThreeCycles plugin;
  LineSource lines("LINE", "", {{"ADDRESS", ""}, {"CACHE", ""}, {"REASON", ""}});
  const Performance first({machines[0].core, "board.cpu0", lines}, simulation),
      second({machines[1].core, "board.cpu1", lines}, simulation);
  auto* receiver = eslapi::obtain<Receiver>(simulation.getComponent(kt::CPIPluginInterface::name));
  EXPECT_TRUE(receiver->registerFactory(plugin, 11, 14, 24));
  EXPECT_TRUE(machines[0].core.hasCosts());
  EXPECT_TRUE(machines[1].core.hasCosts());
}

TEST(Performance, DoesWithoutPrefetchers) {
  struct Idle final : kt::DataPrefetchPluginInterface, kt::InstPrefetchPluginInterface {
    bool matches(uint32_t, uint32_t, uint32_t) override { return true; }
    kt::DataPrefetchHandlerInterface* createHandler(kt::DataPrefetchMemoryInterface&) override {
      return nullptr;
    }
    kt::InstPrefetchHandlerInterface* createHandler(kt::InstPrefetchFetchInterface&, uint32_t, uint32_t,
                                                    uint32_t) override {
      return nullptr;
    }
  };
  TestMachine machine;
  LineSource lines("LINE", "", {{"ADDRESS", ""}, {"CACHE", ""}, {"REASON", ""}});
  const RefinedCore refined{machine.core, "board.cpu0", lines};
  const DataCache data(refined, std::make_unique<Idle>());
  const InstructionCache instructions(refined, std::make_unique<Idle>());
  const uint32_t code[] = {0x4505};  // c.li a0, 1
  machine.load(code);
  machine.core.step();
  EXPECT_EQ(machine.core.x[10], 1u);
}

TEST(Performance, TellsPluginsOfAHandlerBehindTheInterruptedLoop) {
  struct Listener final : kt::InstPrefetchPluginInterface, kt::InstPrefetchHandlerInterface {
    explicit Listener(std::vector<bool>& jumps) : jumps(jumps) {}
    kt::InstPrefetchHandlerInterface* createHandler(kt::InstPrefetchFetchInterface&, uint32_t, uint32_t,
                                                    uint32_t) override {
      return this;
    }
    void release() override {}
    uint64_t instructionFetch(uint64_t, uint32_t, uint64_t, uint32_t, bool taken, bool, uint32_t) override {
      jumps.push_back(taken);
      return 0;
    }
    std::vector<bool>& jumps;
  };
  TestMachine machine;
  LineSource lines("LINE", "", {{"ADDRESS", ""}, {"CACHE", ""}, {"REASON", ""}});
  std::vector<bool> jumps;
  const InstructionCache cache({machine.core, "board.cpu0", lines}, std::make_unique<Listener>(jumps));
  machine.load({0x0000006f, 0x00000013});  // j .; nop
  machine.core.writeControlRegister(0x305, 4);
  machine.core.writeControlRegister(0x304, 1 << 3);
  machine.core.writeControlRegister(0x300, 1 << 3);
  machine.core.step();
  machine.core.writeInterrupts(LocalInterruptor::kBase, 1);
  machine.core.step();
  EXPECT_EQ(jumps, std::vector{true});
}

TEST(Core, TellsWhichLinesItsCachesNeed) {
  TestMachine machine;
  std::vector<std::pair<uint32_t, int>> fetches;
  std::vector<uint32_t> accesses;
  machine.core.refine(&Core::Refinements::fetched, [&](const Core::Fetch& fetch) {
    fetches.emplace_back(fetch.address, fetch.lengthBefore);
  });
  machine.core.refine(&Core::Refinements::accessed, [&](uint32_t address) { accesses.push_back(address); });
  uint32_t code[18] = {0x0000006f | 60 << 20};  // jumps to the last instruction of its line
  code[15] = 0x100322af;                        // lr.w t0, (t1)
  code[16] = code[17] = 0x00432283;             // lw t0, 4(t1), in the next line
  machine.load(code);
  machine.core.x[6] = TestMachine::kOutside;
  machine.core.setBreakpoints({72}, {});
  ASSERT_EQ(machine.core.run(100), Stop::Breakpoint);
  EXPECT_EQ(fetches, (std::vector<std::pair<uint32_t, int>>{{0, 0}, {60, 0}, {64, 4}}));
  constexpr uint32_t outside = TestMachine::kOutside;
  EXPECT_EQ(accesses, (std::vector<uint32_t>{outside, outside + 4, outside + 4}));

  // The core knows its own memory, also while somebody watches it. It tells once of an access, even if that
  // has to wait for the next run.
  const auto startAt = [&](uint32_t address) {
    accesses.clear();
    machine.core.reset(address);
    machine.core.x[6] = 0x30000000;
  };
  startAt(60);
  machine.core.setBreakpoints({72}, {{0x30000008, 0x30000008, true, false}});
  for (int i = 0; i < 3; ++i) EXPECT_EQ(machine.core.run(1), Stop::Budget);
  EXPECT_EQ(accesses, (std::vector<uint32_t>{0x30000000, 0x30000004, 0x30000004}));
  startAt(60);
  machine.core.run(1);
  startAt(64);  // where the core has just waited
  machine.core.run(1);
  EXPECT_EQ(accesses, (std::vector<uint32_t>{0x30000004, 0x30000004}));
}

TEST(Core, RunsAsFarWhetherPluginsFollowTheCodeOrNot) {
  std::vector<uint64_t> ends[2];
  for (const bool isFollowed : {false, true}) {
    TestMachine machine;
    if (isFollowed) machine.core.refine(&Core::Refinements::fetched, [](const Core::Fetch&) {});
    machine.load({0x00128293, 0x00128293, 0x00128293, 0xff5ff06f});  // addi t0, t0, 1 three times; j .-12
    for (int i = 0; i < 5; ++i) {
      machine.core.run(2);
      ends[isFollowed].push_back(machine.core.cycles());
    }
  }
  EXPECT_EQ(ends[0], ends[1]);
}

TEST(Core, HasCountedWhatInstructionsCostBeforeAFetch) {
  TestMachine machine;
  std::vector<uint64_t> times;
  machine.core.refine(&Core::Refinements::cost, [](uint32_t) { return 3; });
  machine.core.refine(&Core::Refinements::fetched,
                      [&](const Core::Fetch&) { times.push_back(machine.core.cycles()); });
  uint32_t code[18];                    // in two lines
  std::ranges::fill(code, 0x00150513);  // addi a0, a0, 1
  machine.load(code);
  machine.core.setBreakpoints({68}, {});
  ASSERT_EQ(machine.core.run(100), Stop::Breakpoint);
  ASSERT_EQ(times.size(), 2u);
  EXPECT_EQ(times[1] - times[0], 16u * 3);
}

TEST(Core, NoticesWhatAPluginChangesDuringAFetch) {
  TestMachine machine;
  const uint32_t loop[] = {0x00150513, 0xffdff06f};  // addi a0, a0, 1; j .-4
  const uint32_t end[] = {0x0000006f};               // j .
  int fetches = 0;
  machine.core.refine(&Core::Refinements::fetched, [&](const Core::Fetch&) {
    if (++fetches != 100) return;
    machine.core.writeMemory(0, std::as_bytes(std::span(end)));
    machine.core.invalidate(0, sizeof end - 1);
  });
  machine.load(loop);
  const uint64_t before = machine.core.cycles();
  machine.core.run(1000);
  EXPECT_EQ(machine.core.x[10], 100u);
  EXPECT_EQ(machine.core.cycles() - before, 1000u);
}

TEST(CacheTags, LoseTheLineThatWasUnusedForLongest) {
  constexpr uint32_t way = CacheTags::kSets * CacheTags::kLineSize;
  CacheTags tags;
  for (uint32_t line = 0; line < CacheTags::kWays; ++line) EXPECT_TRUE(tags.use(line * way));
  EXPECT_FALSE(tags.use(CacheTags::kLineSize - 1));
  EXPECT_TRUE(tags.use(CacheTags::kWays * way));
  EXPECT_TRUE(tags.holds(0));
  EXPECT_FALSE(tags.holds(way));
}

}  // namespace
}  // namespace pexim
