#include "peripherals/gpio/talax_gpio.h"

#include "peripherals/device_bench.h"

namespace {

enum : uint32_t {
  DATA = 0x000,
  DATAOUT = 0x004,
  OUTENSET = 0x010,
  OUTENCLR = 0x014,
  INTENSET = 0x020,
  INTENCLR = 0x024,
  INTTYPESET = 0x028,
  INTPOLSET = 0x030,
  INTSTATUSCLR = 0x038,
  LOW = 0x400,
  HIGH = 0x800
};

struct TALAX_GPIO_Test : testing::Test {
  TALAX_GPIO_Test() {
    gpio.port<kt::Value>("GPIO_Out").connectTo(outputPort);
    gpio.start();
  }
  void setPins(uint32_t pins) { gpio.port<kt::Value>("GPIO_In").setValue(pins); }

  uint32_t output = 0;
  kt::Value outputPort;
  DeviceBench gpio{TALAX_GPIO::type()};
  SignalProbe interrupt{gpio.port<kt::Signal>("GPIO_Intr")};
};

TEST_F(TALAX_GPIO_Test, DrivesAndReadsPinsWholeOrByMask) {
  outputPort.setValue.addBinding([this](uint32_t value) { output = value; });
  gpio.write(DATA, 0xFFFF);
  gpio.write(LOW + (0x0F << 2), 0x12);
  EXPECT_EQ(output, 0xFFF2u);
  gpio.write(HIGH + (0x01 << 2), 0);
  EXPECT_EQ(output, 0xFEF2u);
  EXPECT_EQ(gpio.read(DATAOUT), 0xFEF2u);
  EXPECT_EQ(gpio.read(DATA), 0xFEF2u) << "software changes single bits of the value that it reads";

  gpio.write(OUTENSET, 0x00FF);
  gpio.write(OUTENCLR, 0x000F);
  EXPECT_EQ(gpio.read(OUTENSET), 0x00F0u);
  setPins(0xA5A5);
  EXPECT_EQ(gpio.read(LOW + (0xFF << 2)), 0xF5u) << "pins 4 to 7 are outputs";
  EXPECT_EQ(gpio.read(HIGH + (0xF0 << 2)), 0xA000u);
  EXPECT_EQ(gpio.read(0xFE0), 0x20u);
  EXPECT_EQ(gpio.read(0xFEC), 0u);
}

TEST_F(TALAX_GPIO_Test, LevelInterruptLastsAsLongAsTheLevel) {
  gpio.write(INTENSET, 1);
  setPins(1);
  EXPECT_TRUE(interrupt.isActive);
  gpio.write(INTSTATUSCLR, 1);
  EXPECT_TRUE(interrupt.isActive);
  gpio.write(INTENCLR, 1);
  EXPECT_FALSE(interrupt.isActive);
  gpio.write(INTENSET, 1);
  setPins(0);
  EXPECT_FALSE(interrupt.isActive);
  gpio.write(INTPOLSET, 1);
  EXPECT_TRUE(interrupt.isActive) << "low levels interrupt now";
}

TEST_F(TALAX_GPIO_Test, UnconnectedPinsDoNotInterrupt) {
  gpio.write(INTPOLSET, 1);
  gpio.write(INTENSET, 1);
  EXPECT_FALSE(interrupt.isActive) << "no handler could end this interrupt";
}

TEST_F(TALAX_GPIO_Test, EdgeInterruptLastsUntilSoftwareClearsIt) {
  gpio.write(INTTYPESET, 3);
  gpio.write(INTPOLSET, 1);  // pin 0 rises, pin 1 falls
  gpio.write(INTENSET, 3);
  setPins(2);
  EXPECT_FALSE(interrupt.isActive);
  setPins(3);
  setPins(0);
  EXPECT_EQ(gpio.read(INTSTATUSCLR), 3u);
  gpio.write(INTSTATUSCLR, 1);
  EXPECT_TRUE(interrupt.isActive);
  gpio.write(INTSTATUSCLR, 2);
  EXPECT_FALSE(interrupt.isActive);
}

TEST_F(TALAX_GPIO_Test, RefusesTheSameAccessesAsTheHardware) {
  uint16_t half;
  EXPECT_FALSE(gpio.bus->read16(DATA + 1, half));
  EXPECT_FALSE(gpio.bus->write8(DATA + 1, 1));
  EXPECT_TRUE(gpio.bus->write8(DATA, 1));
}

}  // namespace
