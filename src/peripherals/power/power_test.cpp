#include <gtest/gtest.h>

#include <chrono>

#include "foundations/tasks.h"
#include "peripherals/device_bench.h"
#include "peripherals/power/access_control_gate.h"
#include "peripherals/power/power_dependency_matrix.h"
#include "peripherals/power/power_policy_unit.h"

namespace {

constexpr uint32_t kPolicy = 0x00, kStatus = 0x08, kUnlock = 0x1C, kMask = 0x30, kInterrupts = 0x38;
constexpr uint32_t kAdditional = 0x3C, kEdges = 0x40;
constexpr uint32_t kDynamic = 0x100, kLock = 0x1000, kOn = 8, kOnActive = 1 << kOn;

/// A unit with the device whose power it controls.
struct PolicyBench : DeviceBench {
  explicit PolicyBench(kt::Params params = {}) : DeviceBench(PPUv1::type(), std::move(params), "tqbus_s") {
    channel.prequest.addBinding([this](uint32_t word) {
      requested.push_back(word);
      return accepts ? kt::PChannel::presp_t::Accept : kt::PChannel::presp_t::Deny;
    });
    device->lookupPort("devpactive")->connectTo(channel);
    start();
  }
  std::vector<uint32_t> takeRequests() { return std::exchange(requested, {}); }

  kt::PChannel channel;
  bool accepts = true;
  std::vector<uint32_t> requested;
  SignalProbe irq{*device->lookupPort("irq")};
  SignalProbe down{*device->lookupPort("powerdown")};
};

TEST(PowerPolicyUnit, IdentifiesWhatItsParametersSupport) {
  EXPECT_EQ(PolicyBench().read(0xFB0), 0x10100u | 1 << 17);
  PolicyBench all({{"mem_off", "2"}, {"func_ret", "1"}, {"logic_ret", "2"}, {"device_channels", "3"}});
  EXPECT_EQ(all.read(0xFB0), 3u | 1 << 8 | 1 << 13 | 1 << 15 | 1 << 16 | 1 << 17 | 1 << 25);
  EXPECT_EQ(all.read(0xFB4), 4u);
  EXPECT_EQ(all.read(0xFE0), 0xB6u);
  uint32_t value;
  EXPECT_FALSE(all.bus->read32(2, value));
  PolicyBench renamed({{"ppu_iidr_reset_value", "0x20"}, {"ppu_idr0_reset_value", "0x40200"}});
  EXPECT_EQ(renamed.read(0xFC8), 0x20u);
  EXPECT_EQ(renamed.read(0xFB0), PolicyBench().read(0xFB0) | 0x40200);
}

TEST(PowerPolicyUnit, FollowsAStaticPolicyWhenTheDeviceLetsIt) {
  PolicyBench unit;
  unit.write(kMask, 0);
  EXPECT_TRUE(unit.down.isActive);
  unit.write(kPolicy, kOn);
  EXPECT_EQ(unit.takeRequests(), std::vector<uint32_t>{kOn});
  EXPECT_EQ(unit.read(kStatus), kOn);
  EXPECT_FALSE(unit.down.isActive);
  EXPECT_EQ(unit.read(kInterrupts), 3u);
  EXPECT_TRUE(unit.irq.isActive);
  unit.write(kInterrupts, 3);
  EXPECT_FALSE(unit.irq.isActive);

  unit.channel.pactive(kOnActive);
  unit.write(kPolicy, 0);
  EXPECT_EQ(unit.read(kStatus), kOn) << "the device is active";
  unit.channel.pactive(0);
  EXPECT_EQ(unit.takeRequests(), std::vector<uint32_t>{0});
  EXPECT_EQ(unit.read(kStatus), 0u);
  EXPECT_TRUE(unit.down.isActive);

  unit.accepts = false;
  unit.write(kPolicy, kOn);
  EXPECT_EQ(unit.read(kPolicy), 0u) << "a denied policy is undone";

  unit.write(kPolicy, 2);  // a retention mode that this unit doesn't have
  EXPECT_EQ(unit.read(kPolicy), 0u);
  EXPECT_EQ(unit.read(kAdditional), 1u);
}

TEST(PowerPolicyUnit, FollowsTheDevicesActivityAndWakeRequests) {
  PolicyBench unit({{"dynamic_off", "1"}, {"dynamic_on", "1"}, {"full_ret", "2"}});
  unit.write(kEdges, 1 << 2 * kOn);
  unit.write(kPolicy, kDynamic);
  EXPECT_TRUE(unit.down.isActive);
  unit.channel.pactive(kOnActive | 1 << 5);
  EXPECT_EQ(unit.read(kStatus), kDynamic | kOn);
  EXPECT_FALSE(unit.down.isActive);
  EXPECT_EQ(unit.read(kInterrupts), 1u << 16);
  unit.channel.pactive(1 << 5);
  EXPECT_EQ(unit.read(kStatus), kDynamic | 5);
  auto& wakeUp = unit.port<kt::Signal>("wakerequest");
  wakeUp.setValue(kt::Signal::State::Set);
  EXPECT_EQ(unit.read(kStatus), kDynamic | kOn);
  wakeUp.setValue(kt::Signal::State::Clear);
  EXPECT_EQ(unit.read(kStatus), kDynamic | 5);
}

TEST(PowerPolicyUnit, LocksWhenOffUntilUnlocked) {
  PolicyBench unit({{"dynamic_off", "1"}, {"dynamic_on", "1"}});
  unit.write(kMask, 0);
  unit.write(kPolicy, kDynamic | kLock);
  unit.takeRequests();
  unit.channel.pactive(kOnActive);
  EXPECT_EQ(unit.read(kStatus), kDynamic | kLock);
  EXPECT_TRUE(unit.takeRequests().empty());
  unit.write(kUnlock, 1);
  EXPECT_EQ(unit.read(kStatus), kDynamic | kOn);
}

TEST(PowerPolicyUnit, ACoresUnitHoldsAWakeRequestBackUntilTheCoreIsOff) {
  PolicyBench unit({{"is_core_ppu", "1"}, {"dynamic_off", "1"}, {"dynamic_on", "1"}, {"full_ret", "2"}});
  unit.write(kPolicy, kDynamic);
  unit.channel.pactive(1 << 5);
  unit.port<kt::Signal>("wakerequest").setValue(kt::Signal::State::Set);
  EXPECT_EQ(unit.read(kStatus), kDynamic | 5);
  unit.channel.pactive(0);
  EXPECT_EQ(unit.read(kStatus), kDynamic);
  kt::TaskQueue::instance().serve();
  EXPECT_EQ(unit.read(kStatus), kDynamic | kOn);

  unit.channel.pactive(0);
  unit.device->reset(0);
  int tasks = 0;
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(20);
  EXPECT_FALSE(kt::TaskQueue::instance().serveUntil([&] { return ++tasks > 10; }, end))
      << "a request that is held back over a reset is only tried once";
}

TEST(PowerDependencyMatrix, RequestsADomainWhileAnotherOneNeedsIt) {
  DeviceBench matrix(PDCM::type(), {{"ppu_version", "1"}}, "tqbus_s");
  matrix.start();
  SignalProbe system{*matrix.device->lookupPort("pd_sys_powerrequest")};
  SignalProbe memory{*matrix.device->lookupPort("pd_sram0_powerrequest")};
  EXPECT_EQ(matrix.read(0x200), 0x107Fu);
  matrix.write(0x200, 0);
  EXPECT_EQ(matrix.read(0x200), 0x107Eu);
  matrix.write(0x20C, 0xFFFFFFFF);
  EXPECT_EQ(matrix.read(0x20C), 0xF000Fu);
  auto& core = matrix.port<kt::Value>("pd_cpu0core_hwstate");
  core.setValue(0x40);
  EXPECT_FALSE(system.isActive);
  core.setValue(0x100);
  EXPECT_TRUE(system.isActive && memory.isActive);
  matrix.write(0x20C, 0);
  EXPECT_FALSE(memory.isActive);
  core.setValue(1);
  EXPECT_FALSE(system.isActive);
}

TEST(AccessControlGate, StaysShutDuringAResetWhileWhatIsBehindItHasNoPower) {
  PolicyBench unit;
  DeviceBench gate(KESTR_AccessControlGate::type(), {}, "tqbus_s");
  gate.device->lookupPort("tqbus_m")->connectTo(*unit.device->lookupPort("tqbus_s"));
  unit.device->lookupPort("powerdown")->connectTo(*gate.device->lookupPort("ext_gate"));
  unit.device->reset(0);
  gate.start();
  uint32_t value;
  EXPECT_FALSE(gate.bus->read32(kStatus, value));
  unit.write(kPolicy, kOn);
  EXPECT_EQ(gate.read(kStatus), kOn);
}

}  // namespace
