#include "peripherals/watchdog/talax_watchdog.h"

#include "components/view/kumo_base.h"
#include "peripherals/device_bench.h"

namespace {

enum : uint32_t {
  Load = 0,
  Value = 4,
  Control = 8,
  Clear = 0xC,
  Raw = 0x10,
  Masked = 0x14,
  Lock = 0xC00,
  TestControl = 0xF00,
  TestOutput = 0xF04
};

struct WatchdogTest : testing::Test {
  WatchdogTest() {
    dog.connectClock("clk_in", 1'000'000);
    dog.start();
  }
  DeviceBench dog{TALAX_Watchdog::type(), {}, "tqbus_s"};
  SignalProbe interrupt{dog.port<kt::Signal>("irq_out")}, reset{dog.port<kt::Signal>("reset_out")};
};

TEST_F(WatchdogTest, InterruptsThenResetsSilentSoftware) {
  dog.write(Load, 1000);
  dog.write(Control, 3);
  dog.advance(400);
  EXPECT_EQ(dog.read(Value), 600u);
  dog.advance(601);
  EXPECT_TRUE(interrupt.isActive);
  dog.write(Clear, 1);
  EXPECT_FALSE(interrupt.isActive);
  EXPECT_EQ(dog.read(Value), 1000u);
  dog.advance(1001);
  EXPECT_FALSE(reset.isActive);
  dog.advance(1000);
  EXPECT_TRUE(reset.isActive);

  dog.port<kt::Signal>("reset_in").drive(true);
  EXPECT_FALSE(reset.isActive || interrupt.isActive);
  EXPECT_EQ(dog.read(Load), 0xFFFFFFFFu);
  EXPECT_EQ(dog.read(Control), 0u);
}

TEST(TALAX_Watchdog, StopsTheSimulationInsteadOfResettingIfTheUserWantsToLook) {
  DeviceBench dog(TALAX_Watchdog::type(), {{"simhalt", "1"}}, "tqbus_s");
  dog.connectClock("clk_in", 1'000'000);
  kt::KUMOMap views;
  dog.device->populateKUMOMap(views, "");
  int stops = 0;
  dynamic_cast<kt::KUMOBase&>(*views.at("device")).executionControl.port().stop.addBinding([&] {
    ++stops;
    return eslapi::KUMO_STATUS_OK;
  });
  dog.start();
  SignalProbe reset(dog.port<kt::Signal>("reset_out"));
  dog.write(Load, 1000);
  dog.write(Control, 3);
  dog.advance(2001);
  EXPECT_EQ(stops, 1);
  EXPECT_EQ(reset.changes, "");
}

TEST_F(WatchdogTest, IgnoresWritesWhileLocked) {
  EXPECT_EQ(dog.read(Lock), 0u);
  dog.write(Lock, 1);
  dog.write(Load, 5);
  EXPECT_EQ(dog.read(Load), 0xFFFFFFFFu);
  dog.write(Lock, 0x1ACCE551);
  dog.write(Load, 5);
  EXPECT_EQ(dog.read(Load), 5u);
  EXPECT_FALSE(dog.bus->write16(Load, 6)) << "whole words only";
}

TEST_F(WatchdogTest, TestModeRaisesItsOutputs) {
  dog.write(TestOutput, 3);
  EXPECT_FALSE(interrupt.isActive);
  dog.write(TestControl, 1);
  EXPECT_EQ(dog.read(Raw), 1u);
  EXPECT_EQ(dog.read(Masked), 0u);
  dog.write(TestOutput, 3);
  EXPECT_TRUE(interrupt.isActive && reset.isActive);
  dog.write(Clear, 1);
  EXPECT_FALSE(interrupt.isActive || reset.isActive);
}

}  // namespace
