#include "bus/interconnect/tq_bus_router.h"
#include "components/view/kumo_base.h"
#include "peripherals/audio/kalu2_audio.h"
#include "peripherals/device_bench.h"
#include "peripherals/gpio/connection_test_signals.h"
#include "peripherals/memory/ram_device.h"
#include "peripherals/signals/or_gate.h"
#include "peripherals/system_control/talax_sysctrl.h"
#include "peripherals/vga/kalu2_vga.h"

namespace {

TEST(OrGate, IsActiveWhileAnyInputIs) {
  auto gate = OrGate::type().instantiate("gate");
  gate->init();
  SignalProbe output(*gate->lookupPort("output"));
  auto drive = [&](uint32_t input, bool active) {
    static_cast<kt::Signal&>(*gate->lookupPort("input", input)).drive(active);
  };
  drive(3, false);
  drive(0, true);
  drive(15, true);
  drive(0, false);
  drive(15, false);
  EXPECT_EQ(output.changes, "+-") << "it only reports changes";
}

TEST(KALU2_Audio, ReadsAsZero) {
  DeviceBench audio(KALU2_Audio::type());
  audio.write(0x008, 42);
  uint64_t value = 1;
  EXPECT_TRUE(audio.bus->read64(0x008, value));
  EXPECT_EQ(value, 0u);
  EXPECT_EQ(audio.read(0xFFC), 0u);
}

TEST(RAMDevice, KeepsWhatIsWrittenAndRepeatsBeyondItsEnd) {
  DeviceBench ram(RAMDevice::type(), {{"size", "0x2000"}, {"fill1", "0x11111111"}, {"fill2", "0x22222222"}});
  ram.start();
  EXPECT_EQ(ram.read(0x1FF8), 0x11111111u);
  EXPECT_EQ(ram.read(0x1FFC), 0x22222222u);
  ram.write(0x1FFC, 42);
  ram.device->reset(1);
  EXPECT_EQ(ram.read(0x3FFC), 42u);
}

TEST(RAMDevice, ShowsItsContentsToDebuggers) {
  DeviceBench ram(RAMDevice::type(), {{"size", "0x3000"}});
  ram.start();
  kt::KUMOMap views;
  ram.device->populateKUMOMap(views, "");
  auto& view = dynamic_cast<eslapi::KUMO&>(*views.at("device"));
  const std::string text(0x1800, 'x');  // crosses pages
  uint32_t count = 0;
  auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  EXPECT_EQ(view.KUMOMemWrite({0, {0, 0x1000}}, 0x1800, 1, bytes, &count, false), 0u);
  EXPECT_EQ(count, 0x1800u);
  EXPECT_EQ(ram.read(0x1000), 0x78787878u);
  EXPECT_EQ(ram.read(0x27FC), 0x78787878u);
  ram.write(0x1FFC, 0x64636261);
  uint8_t read[8];
  EXPECT_EQ(view.KUMOMemRead({0, {0, 0x1FFC}}, 8, 1, read, &count, false), 0u);
  EXPECT_EQ(std::string(read, read + 8), "abcdxxxx");
}

TEST(TQBusRouter, RoutesAccessesAsItsControllerSays) {
  DeviceBench router(TQBusRouter::type(), {}, "tqbus_s");
  auto first = RAMDevice::type().instantiate("first"), last = RAMDevice::type().instantiate("last");
  first->init();
  last->init();
  router.port<tq::Bus>("tqbus_m[0]").connectTo(*first->lookupPort("tqbus"));
  router.port<tq::Bus>("tqbus_m[63]").connectTo(*last->lookupPort("tqbus"));
  tq::TQBusRouterControl controller;
  controller.filter.addBinding(
      [](const tq::TransactionAttributes*, uint64_t page, bool) { return page == 0x1000 ? 63u : 0u; });
  router.port<tq::TQBusRouterControl>("control").connectTo(controller);

  router.write(0x1FFC, 1);
  router.write(0x2000, 2);
  EXPECT_EQ(router.read(0x1FFC), 1u);
  EXPECT_EQ(router.read(0x2000), 2u);
}

TEST(TALAX_SysCtrl, DrivesItsOutputsAndRemembersWhatCausedAReset) {
  DeviceBench control(TALAX_SysCtrl::type());
  SignalProbe remap(control.port<kt::Signal>("remap_out"));
  control.device->init();
  EXPECT_EQ(control.read(0x00), 1u);
  control.device->reset(0);
  EXPECT_EQ(control.read(0x00), 0u);
  control.write(0x00, 5);
  control.write(0x00, 0);
  EXPECT_EQ(remap.changes, "+-");

  control.port<kt::Signal>("wdogreset").drive(true);
  control.port<kt::Signal>("lockup").drive(true);
  control.device->reset(0);
  EXPECT_EQ(control.read(0x10), 6u);
  control.write(0x10, 2);
  EXPECT_EQ(control.read(0x10), 4u);
  EXPECT_EQ(control.read(0xFE0), 0x26u);
  EXPECT_FALSE(control.bus->write8(0x01, 1));
  EXPECT_TRUE(control.bus->write8(0x0C, 0x77));
  EXPECT_EQ(control.read(0x0C), 0x77u);
}

TEST(KALU2_VGA, IdentifiesTheBoardAndReachesLedsAndSwitches) {
  DeviceBench vga(KALU2_VGA::type(),
                  {{"SCC_ID.AN", "0xFFF"}, {"SCC_ID.Variant", "15"}, {"SCC_ID.Revision", "3"}}, "leds");
  kt::ValueState leds, switches;
  uint32_t shown = 0;
  leds.setValue.addBinding([&](uint32_t value) { shown = value; });
  leds.getValue.addBinding([&] { return shown; });
  switches.getValue.addBinding([] { return 0x5Au; });
  vga.port<kt::ValueState>("LEDS").connectTo(leds);
  vga.port<kt::ValueState>("DIP_switches").connectTo(switches);
  vga.write(0x004, 0xA5);
  EXPECT_TRUE(vga.bus->write8(0x005, 0x11)) << "the byte after the register ignores writes";
  EXPECT_EQ(vga.read(0x004), 0xA5u);
  EXPECT_EQ(vga.read(0x00C), 0x5Au);
  EXPECT_EQ(vga.read(0xFF8), 0x03200708u);
  EXPECT_EQ(vga.read(0xFFC), 0x41F4FFF3u);
}

TEST(GPIO_Connection_Test, TurnsPinsIntoSignals) {
  auto test = GPIO_Connection_Test::type().instantiate("test", nullptr, {{"GPIO_test_enable", "1"}});
  test->init();
  SignalProbe reset(*test->lookupPort("warm_reset_test")), halt(*test->lookupPort("cpu_halt_test"));
  SignalProbe interrupt(*test->lookupPort("ext_irq_test", 10));
  auto write = [&](const char* port, uint32_t pins) {
    static_cast<kt::Value&>(*test->lookupPort(port)).setValue(pins);
  };
  write("GPIO0_Out", 1 << 10 | 2 << 11);
  EXPECT_TRUE(reset.isActive);
  EXPECT_FALSE(halt.isActive);
  write("GPIO1_Out", 0x8000);
  EXPECT_TRUE(interrupt.isActive);

  auto silent = GPIO_Connection_Test::type().instantiate("silent");
  SignalProbe nothing(*silent->lookupPort("warm_reset_test"));
  static_cast<kt::Value&>(*silent->lookupPort("GPIO0_Out")).setValue(0xFFFF);
  EXPECT_EQ(nothing.changes, "");
}

}  // namespace
