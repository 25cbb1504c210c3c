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
    Performance performance(machine.core, "board.cpu0", simulation);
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

}  // namespace
}  // namespace pexim
