#include <gtest/gtest.h>

#include "peripherals/device_bench.h"
#include "peripherals/system_control/fpga_sysctrl.h"
#include "peripherals/timers/talax_timer.h"

namespace {

TEST(Timers, TheSimpleOneInterruptsPeriodically) {
  DeviceBench bench(TALAX_Timer::type());
  bench.connectClock("clock", 1000);
  auto& irq = bench.port<kt::Signal>("irq_out");
  int raised = 0;
  irq.setValue.addBinding([&raised](kt::Signal::State state) { raised += state == kt::Signal::State::Set; });
  bench.device->reset(0);
  EXPECT_EQ(bench.read(0x00), 0u);
  bench.write(0x08, 10);
  bench.write(0x00, 0x0F);
  EXPECT_EQ(bench.read(0x00), 0x09u);
  bench.advance(4);
  EXPECT_EQ(bench.read(0x04), 6u);
  bench.advance(26.5);
  EXPECT_EQ(raised, 3);
  EXPECT_EQ(bench.read(0x0C), 1u);
  bench.write(0x0C, 0);
  EXPECT_EQ(bench.read(0x0C), 1u);
  bench.write(0x0C, 1);
  EXPECT_EQ(bench.read(0x0C), 0u);
  bench.device->reset(0);
  bench.advance(100);
  EXPECT_EQ(raised, 3) << "a reset stops the counter";
}

TEST(Timers, TheDualOneHasPrescaleOneShotAndFreeRun) {
  DeviceBench bench(TALAX_DualTimer::type());
  bench.connectClock("clock", 1'000'000);
  bench.device->reset(0);
  EXPECT_EQ(bench.read(0x08), 0x20u);
  EXPECT_EQ(bench.read(0x04), 0xFFFFFFFFu);
  bench.write(0x20, 10);
  bench.write(0x28, 0x80 | 0x20 | 1 << 2 | 1);  // the second counter: one shot, divided by 16
  bench.advance(80);
  EXPECT_EQ(bench.read(0x24), 5u);
  bench.advance(1000);
  EXPECT_EQ(bench.read(0x24), 0u);
  EXPECT_EQ(bench.read(0x34), 1u);
  EXPECT_EQ(bench.read(0x10), 0u) << "the first one is independent";
  bench.write(0x2C, 0);
  EXPECT_EQ(bench.read(0x30), 0u);

  bench.write(0x00, 5);
  bench.write(0x08, 0x80);  // free-running with 16 bits
  bench.advance(5 + 0xFFFF - 100);
  EXPECT_EQ(bench.read(0x04), 100u);
}

TEST(Timers, TheBoardCountsSecondsAndCycles) {
  DeviceBench bench(FPGA_SysCtrl::type(), {}, "tqBus");
  bench.connectClock("clock", 25'000'000);
  bench.device->reset(0);
  bench.advance(25e6 * 2.005);
  EXPECT_EQ(bench.read(0x14), 200u);
  EXPECT_EQ(bench.read(0x10), 2u);
  const uint32_t before = bench.read(0x18);
  EXPECT_EQ(bench.read(0x18), before + 1) << "polling sees time pass";
  bench.advance(10);
  EXPECT_EQ(bench.read(0x18), before + 10);
  EXPECT_EQ(bench.port<kt::TimerCallback>("CallBack100Hz").signal(), 0u);
  EXPECT_EQ(bench.read(0x14), 201u);

  for (int look = 0; look < 20; ++look) bench.read(0x18);
  bench.device->reset(0);
  bench.advance(10);
  EXPECT_EQ(bench.read(0x18), 10u) << "it counts alike after each reset";
}

TEST(Timers, TheBoardsOtherRegistersHoldLedsAndButtons) {
  for (const bool hasButtons : {false, true}) {
    DeviceBench bench(FPGA_SysCtrl::type(), {}, "tqBus");
    kt::ValueState panel;
    if (hasButtons) panel.getValue.addBinding([] { return 3u; });
    panel.connectTo(bench.port<kt::ValueState>("FPGA_BUTTON"));
    bench.start();
    bench.write(0x00, 1);
    EXPECT_TRUE(bench.bus->write8(0x01, 0x55));
    EXPECT_EQ(bench.read(0x00), 1u);
    bench.write(0x08, 2);
    EXPECT_EQ(panel.getValue(), hasButtons ? 3u : 2u);
    EXPECT_EQ(bench.read(0x08), hasButtons ? 3u : 0u);
  }
}

}  // namespace
