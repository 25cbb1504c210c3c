#include <vector>

#include "peripherals/device_bench.h"
#include "peripherals/display/kalu2_lcd.h"
#include "peripherals/display/kalu2_touch_screen.h"
#include "peripherals/display/two_wire_master.h"

namespace {

struct Lcd : testing::Test {
  struct Pixel {
    uint32_t column, row, colour;
    bool operator==(const Pixel&) const = default;
  };

  Lcd() {
    visualisation.setValue.addBinding([this](uint64_t pixel) {
      pixels.push_back({static_cast<uint32_t>(pixel >> 32), static_cast<uint32_t>(pixel >> 16 & 0xFFFF),
                        static_cast<uint32_t>(pixel & 0xFFFF)});
    });
    device->lookupPort("LCD")->connectTo(visualisation);
    device->init();
  }
  void send(std::initializer_list<uint32_t> bytes) {
    for (const uint32_t byte : bytes) dynamic_cast<kt::Value&>(*device->lookupPort("rxData")).setValue(byte);
  }
  void deselect() { dynamic_cast<kt::Signal&>(*device->lookupPort("LCD_CS")).drive(false); }
  void writeRegister(uint32_t index, uint32_t value) {
    send({0x70, 0, index});
    deselect();
    send({0x72, 0, value});
    deselect();
  }

  std::unique_ptr<kt::WroughtComponent> device = KALU2_LCD::type().instantiate("lcd");
  kt::ValueState_64 visualisation;
  std::vector<Pixel> pixels;
};

TEST_F(Lcd, PutsThePixelsOfAStreamIntoTheWindow) {
  send({0x00, 0x8F, 0x70, 0x00, 0x22});  // the first two aren't start bytes
  deselect();
  send({0x72, 0x34, 0x12, 0x78, 0x56});
  deselect();
  send({0x72, 0x9A});
  EXPECT_EQ(pixels, (std::vector<Pixel>{{0, 0, 0x3412}, {1, 0, 0x7856}})) << "half a pixel isn't shown";
  deselect();
  send({0x72, 0xBC, 0xDE});
  EXPECT_EQ(pixels.back(), (Pixel{0, 0, 0xBCDE}));
  deselect();

  for (const auto& [index, value] : {std::pair{3, 10}, {4, 0}, {5, 12}, {7, 5}}) writeRegister(index, value);
  pixels.clear();
  send({0x70, 0, 0x22});
  deselect();
  send({0x73, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  std::vector<std::pair<uint32_t, uint32_t>> places;
  for (const Pixel& pixel : pixels) places.emplace_back(pixel.column, pixel.row);
  EXPECT_EQ(places, (decltype(places){{10, 5}, {11, 5}, {12, 5}, {10, 6}, {11, 6}}));
}

TEST_F(Lcd, SurvivesAWindowWithoutColumns) {
  writeRegister(3, 10);
  writeRegister(4, 0);
  writeRegister(5, 9);
  send({0x70, 0, 0x22});
  deselect();
  send({0x72, 1, 2, 3});
  EXPECT_TRUE(pixels.empty());
}

TEST(KALU2_TouchScreen, TellsWhereThePenIs) {
  DeviceBench screen(KALU2_TouchScreen::type());
  kt::ValueState x, y, pen;
  bool isDown = false;
  x.getValue.addBinding([] { return 0x123u; });
  y.getValue.addBinding([] { return 0x456u; });
  pen.getValue.addBinding([&] { return isDown ? 1u : 0u; });
  screen.device->lookupPort("TouchX")->connectTo(x);
  screen.device->lookupPort("TouchY")->connectTo(y);
  screen.device->lookupPort("TouchPenDown")->connectTo(pen);
  screen.start();
  TwoWireMaster wires([&](uint32_t offset, uint32_t lines) { screen.write(offset, lines); },
                      [&] { return screen.read(0); });

  EXPECT_TRUE(wires.finds(0x82));
  EXPECT_FALSE(wires.finds(0x84)) << "no device has this address";
  EXPECT_EQ(screen.read(0), 3u) << "drivers wait for both lines to be free";
  EXPECT_EQ(wires.readRegister(0x00, 3), 0x081111u) << "the last byte is repeated";
  EXPECT_EQ(wires.readRegister(0x00, 2, false), 0x0811u);
  EXPECT_EQ(wires.readRegister(0x0B, 1), 0x10u);
  isDown = true;
  EXPECT_EQ(wires.readRegister(0x0B, 1), 0x03u);
  wires.writeRegister(0x0B, 1);
  isDown = false;
  EXPECT_EQ(wires.readRegister(0x0B, 1), 0x02u);
  isDown = true;
  wires.writeRegister(0x41, 0x83);
  EXPECT_EQ(wires.readRegister(0x41, 1), 0x83u) << "it is only an address after a start";
  constexpr struct {
    uint8_t mode;
    int bytes;
    uint32_t value;
  } formats[] = {{0, 4, 0x12345664}, {1, 4, 0x123456}, {2, 2, 0x123}, {3, 2, 0x456}, {4, 1, 100}, {5, 1, 0}};
  for (const auto& format : formats) {
    wires.writeRegister(0x40, format.mode << 1);
    EXPECT_EQ(wires.readRegister(0xD7, format.bytes), format.value) << int{format.mode};
  }
}

TEST(KALU2_TouchScreen, HasNothingBetweenItsRegisters) {
  DeviceBench screen(KALU2_TouchScreen::type());
  screen.start();
  screen.write(4, 0x300);
  EXPECT_EQ(screen.read(4), 0x300u);
  uint8_t byte = 1;
  EXPECT_TRUE(screen.bus->read8(5, byte));
  EXPECT_EQ(byte, 0);
  screen.device->reset(1);
  EXPECT_EQ(screen.read(4), 0u);
}

}  // namespace
