#include "host/visualisation/visualisation.h"

#include <gtest/gtest.h>

#include <fstream>

#include "host/visualisation/gui_poll.h"
#include "host/visualisation/kalu2_visualisation.h"
#include "host/visualisation/test_display.h"
#include "time/clock_divider.h"
#include "time/manual_scheduler.h"
#include "time/master_clock.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kRed = 0xFF0000, kBlue = 0x0000FF;

struct Window : testing::Test {
  Window() {
    visualisation->configureWindow(200, 100);
    show();
  }

  std::unique_ptr<VisRenderRegion> region(const VisRect& rect) {
    auto region = visualisation->createRenderRegion();
    region->setRect(rect);
    return region;
  }
  VisEvent next() {
    VisEvent event;
    // SDL ends a round of questions now and then, although there is more.
    EXPECT_TRUE(visualisation->pollEvent(event) || visualisation->pollEvent(event));
    return event;
  }
  void show() {
    for (VisEvent event; visualisation->pollEvent(event);) {
    }
  }

  TestDisplay display;
  const std::unique_ptr<Visualisation> visualisation = createVisualisation("cpu", "Board with %cpu%");
};

TEST_F(Window, ShowsTextFillsAndPixels) {
  const auto area = region({20, 10, 100, 50});
  EXPECT_EQ(area->drawText(kWhite, kBlue, "A b~", 10, 9), 20 + 10 + 4 * 6);
  const VisFrameBuffer pixels = area->lock();
  EXPECT_EQ(pixels.width, 100);
  std::string picture;
  for (int y = 10; y < 18; ++y) {
    for (int x = 10; x < 24; ++x) picture += pixels.pixels[y * pixels.pitch + x] == kWhite ? '#' : '.';
    picture += '\n';
  }
  EXPECT_EQ(picture,
            "...#.........#\n"
            "..#.#........#\n"
            ".#...#.......#\n"
            ".#...#.......#\n"
            ".#####.......#\n"
            ".#...#.......#\n"
            ".#...#.......#\n"
            "..............\n");

  area->fillRect(kRed, {0, 0, 5, 5});
  show();
  EXPECT_EQ(display.pixel(20, 10), 0u) << "a change shows when it was declared";
  area->invalidate({-3, -3, 5, 5});
  show();
  EXPECT_EQ(display.pixel(21, 11), kRed);
  EXPECT_EQ(display.pixel(22, 12), 0u);
  EXPECT_FALSE(region({0, -8, 50, 50})->lock().pixels) << "it begins outside of the window";
}

TEST_F(Window, BitmapsLastAsLongAsTheyShow) {
  const uint32_t pixels[] = {kRed, kBlue, kWhite, kRed};
  visualisation->setBackground(visualisation->createBitmap(2, 2, pixels), 30, 30);
  show();
  EXPECT_EQ(display.pixel(31, 30), kBlue);
  EXPECT_EQ(display.pixel(30, 31), kWhite);

  const auto area = region({100, 50, 20, 20});
  const VisBitmap bitmap = visualisation->createBitmap(2, 2, pixels);
  area->drawBitmap(bitmap.subBitmap({1, 0, 1, 2}), 19, 0);
  area->drawBitmap(bitmap, 19, 10);
  show();
  EXPECT_EQ(display.pixel(119, 50), kBlue);
  EXPECT_EQ(display.pixel(119, 60), kRed);
  EXPECT_EQ(display.pixel(120, 60), 0u) << "cut at the region's edge";

  area->fillRect(kRed, {0, 0, 10, 10});
  area->drawBitmap(visualisation->loadKeyedBitmap("led_on.bmp", Visualisation::mapColour(0, 0, 0)), 0, 0);
  show();
  EXPECT_EQ(display.pixel(100, 50), kRed) << "the picture's black corner is transparent";
  EXPECT_NE(display.pixel(104, 54), kRed);
  EXPECT_FALSE(visualisation->loadBitmap("no such file.bmp"));
}

TEST_F(Window, KeysHaveTheirNumbers) {
  const struct {
    SDL_Scancode scanCode;
    uint32_t keyCode;
  } keys[] = {{SDL_SCANCODE_ESCAPE, 1}, {SDL_SCANCODE_GRAVE, 20}, {SDL_SCANCODE_A, 49},
              {SDL_SCANCODE_Z, 62},     {SDL_SCANCODE_SPACE, 75}, {SDL_SCANCODE_APPLICATION, 0},
              {SDL_SCANCODE_MENU, 106}, {SDL_SCANCODE_LGUI, 0}};
  for (const auto& [scanCode, keyCode] : keys) {
    display.key(scanCode, true);
    display.key(scanCode, false);
    for (const VisEventType type : {VisEventType::KeyDown, VisEventType::KeyUp}) {
      const VisEvent event = next();
      EXPECT_EQ(event.type, type);
      EXPECT_EQ(event.keyCode, keyCode) << scanCode;
    }
  }
  VisEvent none;
  EXPECT_FALSE(visualisation->pollEvent(none));

  EXPECT_FALSE(visualisation->quitRequested());
  display.closeWindow();
  EXPECT_EQ(next().type, VisEventType::Quit);
  EXPECT_TRUE(visualisation->quitRequested());
}

TEST_F(Window, ADragBelongsToTheRegionWhereItBegan) {
  const auto area = region({100, 50, 50, 50});
  display.mouseButton(true, 110, 60);
  display.moveMouse(90, 63);
  display.mouseButton(false, 199, 0);
  display.moveMouse(90, 63);
  const struct {
    VisEventType type;
    int x, y;
    VisRegion* region;
  } events[] = {{VisEventType::MouseDown, 10, 10, area.get()},
                {VisEventType::MouseMove, 0, 13, area.get()},
                {VisEventType::MouseUp, 49, 0, area.get()},
                {VisEventType::None, 0, 0, nullptr}};
  for (const auto& expected : events) {
    const VisEvent event = next();
    EXPECT_EQ(event.type, expected.type);
    EXPECT_EQ(event.region, expected.region);
    EXPECT_EQ(std::pair(event.x, event.y), std::pair(expected.x, expected.y));
  }
}

TEST_F(Window, APushButtonActsLikeAKey) {
  auto button = visualisation->createPushButtonRegion();
  button->setRect({10, 10, 1, 1});
  button->setKeyCode(7);
  button->setVisible(true);
  const auto picture = [&](uint32_t colour) { return visualisation->createBitmap(1, 1, {&colour, 1}); };
  button->setNormalImage(picture(kWhite));
  button->setHighlightImage(picture(kBlue));
  button->setPressedImage(picture(kRed));

  const auto expect = [&](VisEventType type, uint32_t keyCode, uint32_t colour) {
    const VisEvent event = next();
    show();
    EXPECT_EQ(event.type, type);
    EXPECT_EQ(event.keyCode, keyCode);
    EXPECT_EQ(display.pixel(10, 10), colour);
  };
  display.moveMouse(10, 10);
  expect(VisEventType::None, 0, kBlue);
  display.mouseButton(true, 10, 10);
  expect(VisEventType::KeyDown, 7, kRed);
  display.mouseButton(false, 90, 90);
  expect(VisEventType::KeyUp, 7, kBlue);
  display.moveMouse(90, 90);
  expect(VisEventType::None, 0, kWhite);

  EXPECT_TRUE(visualisation->grabMouse(*button));
  display.mouseButton(true, 90, 90);
  expect(VisEventType::KeyDown, 7, kRed);
  display.mouseButton(false, 90, 90);
  expect(VisEventType::KeyUp, 7, kBlue);

  const auto area = region({0, 0, 50, 50});
  button.reset();
  display.mouseButton(true, 10, 10);
  EXPECT_EQ(next().region, area.get()) << "the button is gone";
}

TEST(Visualisation, DoesNothingWithoutADisplay) {
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) unsetenv(name);
  testing::internal::CaptureStderr();
  const auto visualisation = createVisualisation("", "");
  EXPECT_FALSE(visualisation->isAvailable());
  visualisation->configureWindow(100, 100);
  const auto region = visualisation->createRenderRegion();
  EXPECT_EQ(region->drawText(1, 0, "text", 3, 3), 3);
  region->fillRect(1, {0, 0, 10, 10});
  region->invalidate({0, 0, 10, 10});
  EXPECT_FALSE(visualisation->loadBitmap("led_on.bmp"));
  VisEvent event;
  EXPECT_FALSE(visualisation->pollEvent(event));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(GUIPoll, CallsOnTheSimulationThreadWhileThereIsAWindow) {
  auto& tasks = kt::TaskQueue::instance();
  for (const bool hasGui : {true, false}) {
    auto poll =
        GUIPoll::type().instantiate("poll", nullptr, {{"delay_ms", "1"}, {"has_gui", hasGui ? "1" : "0"}});
    GUIPollCallback callback;
    int calls = 0;
    callback.gui_callback.addBinding([&] {
      EXPECT_TRUE(tasks.isSimulationThread());
      ++calls;
    });
    poll->lookupPort("gui_callback")->connectTo(callback);
    poll->init();
    const auto limit = std::chrono::steady_clock::now() + std::chrono::milliseconds(hasGui ? 60000 : 20);
    EXPECT_EQ(tasks.serveUntil([&] { return calls >= 3; }, limit), hasGui);
    poll->terminate();
    const int before = calls;
    tasks.serve();
    EXPECT_LE(calls, before + 1);
  }
}

TEST(RateLimit, KeepsSimulatedTimeBesideRealTime) {
  const kt::ComponentType board{
      .name = "Board",
      .children = {{"master", kt::MasterClock::type()},
                   {"clock", kt::ClockDivider::type(), {{"mul", 50}}},
                   {"panel", KALU2_Visualisation::type()}},
      .wires = {{"master.clk_out", "clock.clk_in"}, {"clock.clk_out", "panel.clock_50Hz"}}};
  kt::ManualSimulation simulation;
  const auto built = board.instantiate("board", &simulation);
  bool isServed = false;
  kt::TaskQueue::instance().post([&isServed] { isServed = true; });
  const auto start = std::chrono::steady_clock::now();
  built->reset(0);
  for (int passed = 1; passed <= 250; ++passed) {
    simulation.scheduler.advanceSeconds(0.001);
    ASSERT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(passed - 2));
  }
  EXPECT_TRUE(isServed) << "clients needn't wait";
}

}  // namespace
