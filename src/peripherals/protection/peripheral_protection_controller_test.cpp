#include "peripherals/protection/peripheral_protection_controller.h"

#include "peripherals/device_bench.h"
#include "peripherals/memory/ram_device.h"

namespace {

/// A memory behind port 3.
struct ProtectionTest : testing::Test {
  explicit ProtectionTest(kt::Params params = {})
      : controller(KESTR_PeripheralProtectionController::type(), std::move(params), "tqbus_s[3]") {
    controller.port<tq::Bus>("tqbus_m[3]").connectTo(*memory->lookupPort("tqbus"));
    memory->init();
    controller.start();
    EXPECT_TRUE(access(true, false));
    controller.bus->write32(0, 42);
  }

  /// Whether an access reaches the memory.
  bool access(bool privileged, bool nonSecure) {
    controller.bus->setPrivileged(privileged);
    controller.bus->setNonSecure(nonSecure);
    uint32_t value;
    lastOk = controller.bus->read32(0x1000, value);
    return value != 0 && lastOk;
  }
  void set(const char* port, uint32_t value) { controller.port<kt::ValueState>(port).setValue(value); }

  std::unique_ptr<kt::WroughtComponent> memory = RAMDevice::type().instantiate("memory");
  DeviceBench controller;
  SignalProbe interrupt{controller.port<kt::StateSignal>("ppc_irq")};
  bool lastOk = false;
};

TEST_F(ProtectionTest, EveryWorldReachesItsOwnPorts) {
  const struct {
    uint32_t nonSecure, unprivileged;
    bool securePrivileged, secureUser, nonSecurePrivileged, nonSecureUser;
  } cases[] = {
      {0, 0, true, false, false, false},           {0, 8, true, true, false, false},
      {8, 0, false, false, true, false},           {8, 8, false, false, true, true},
      {0xFFF7, 0xFFF7, true, false, false, false},  // the other ports' bits
  };
  for (const auto& c : cases) {
    set("cfg_nonsec", c.nonSecure);
    set("cfg_ap", c.unprivileged);
    EXPECT_EQ(access(true, false), c.securePrivileged) << c.nonSecure << c.unprivileged;
    EXPECT_EQ(access(false, false), c.secureUser) << c.nonSecure << c.unprivileged;
    EXPECT_EQ(access(true, true), c.nonSecurePrivileged) << c.nonSecure << c.unprivileged;
    EXPECT_EQ(access(false, true), c.nonSecureUser) << c.nonSecure << c.unprivileged;
  }
}

TEST_F(ProtectionTest, ARefusalIsReportedAndAnsweredAsConfigured) {
  EXPECT_FALSE(access(true, true));
  EXPECT_TRUE(lastOk) << "it reads as zero";
  EXPECT_TRUE(interrupt.isActive);
  set("cfg_sec_resp", 1);
  EXPECT_FALSE(access(true, true));
  EXPECT_FALSE(lastOk);
}

struct OpenPortTest : ProtectionTest {
  OpenPortTest() : ProtectionTest({{"NONSEC_MASK", "8"}}) {}
};
TEST_F(OpenPortTest, LetsEverybodyPass) {
  EXPECT_TRUE(access(false, true));
  EXPECT_EQ(interrupt.changes, "");
}

}  // namespace
