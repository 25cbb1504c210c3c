#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "foundations/paths.h"
#include "foundations/test_folder.h"
#include "host/visualisation/board_window.h"
#include "host/visualisation/front_panel.h"
#include "host/visualisation/gui_poll.h"
#include "host/visualisation/kalu2_visualisation.h"
#include "host/visualisation/test_display.h"
#include "time/clock_divider.h"
#include "time/manual_scheduler.h"
#include "time/master_clock.h"

namespace {

constexpr uint32_t kWhite = 0xFFFFFF, kRed = 0xFF0000;

TEST(Picture, ShowsTextAndKnowsWhatHasChanged) {
  Picture picture(100, 50);
  picture.drawText("A b~", 10, 9, kWhite);
  std::string text;
  for (int y = 9; y < 17; ++y) {
    for (int x = 10; x < 24; ++x) text += *picture.at(x, y) == kWhite ? '#' : '.';
    text += '\n';
  }
  EXPECT_EQ(text,
            "...#.........#\n"
            "..#.#........#\n"
            ".#...#.......#\n"
            ".#...#.......#\n"
            ".#####.......#\n"
            ".#...#.......#\n"
            ".#...#.......#\n"
            "..............\n");

  picture.takeChanges();
  picture.draw(Picture::load("led_on.bmp"), 95, -2);
  picture.fill({0, 40, 1, 1}, kRed);
  picture.fill({1, 41, 9, 99}, kRed);
  const std::vector<Rect> expected = {{95, 0, 5, 8}, {0, 40, 10, 10}};
  EXPECT_TRUE(picture.takeChanges() == expected) << "neighbouring changes are merged";
}

TEST(Picture, MixesColoursWhenItIsScaled) {
  Picture picture(3, 2);
  picture.fill({0, 0, 1, 2}, kWhite);
  picture.fill({2, 0, 1, 1}, kRed);
  const auto colours = [&](int width, int height) {
    const Picture scaled = picture.copyScaled(width, height, {0, 0, width, height});
    return std::vector<uint32_t>(scaled.at(0, 0), scaled.at(0, 0) + width * height);
  };
  EXPECT_EQ(colours(2, 1), (std::vector<uint32_t>{0xAAAAAA, 0x550000}));
  EXPECT_EQ(colours(6, 2), (std::vector<uint32_t>{kWhite, kWhite, 0, 0, kRed, kRed,  //
                                                  kWhite, kWhite, 0, 0, 0, 0}));
}

TEST(Picture, SurvivesDamagedFiles) {
  const Picture whole = Picture::load("led_on.bmp");
  const std::string bytes = kt::contentsOf(kt::programPath().parent_path() / "led_on.bmp");
  const std::string file = testing::TempDir() + "damaged.bmp";
  const auto load = [&file](const std::string& content) {
    std::ofstream(file, std::ios::binary) << content;
    const Picture picture = Picture::load(file.c_str());
    std::remove(file.c_str());
    return picture;
  };
  EXPECT_EQ(*load(bytes).at(5, 5), *whole.at(5, 5));
  testing::internal::CaptureStderr();
  for (size_t place = 0; place < bytes.size(); ++place) {
    load(bytes.substr(0, place));
    std::string damaged = bytes;
    damaged[place] = '\xFF';
    EXPECT_LE(load(damaged).width(), 4096);
  }
  EXPECT_NE(testing::internal::GetCapturedStderr().find("isn't a run-length encoded BMP file"),
            std::string::npos);
}

TEST(FrontPanel, ADragStaysOnTheDisplay) {
  PanelState state;
  FrontPanel panel(state);
  const auto mouse = [&](uint32_t type, int x, int y) {
    panel.handle(mouseEvent(type, x, y), std::chrono::milliseconds(0));
  };
  const std::chrono::seconds later(1);
  mouse(SDL_MOUSEBUTTONDOWN, 161, 518);
  mouse(SDL_MOUSEMOTION, 55, 530);  // over a button
  EXPECT_TRUE(state.pen.isPressed(later));
  EXPECT_EQ(state.touchX, 3740u);
  EXPECT_EQ(state.touchY, 300u + 15 * 13);
  mouse(SDL_MOUSEBUTTONDOWN, 55, 25);  // with another mouse button
  EXPECT_FALSE(state.pen.isPressed(later));
  EXPECT_TRUE(state.buttons[0].isPressed(later));
  mouse(SDL_MOUSEBUTTONUP, 300, 600);
  EXPECT_FALSE(state.buttons[0].isPressed(later));
}

TEST(FrontPanel, AShortTouchStaysInItsPlace) {
  PanelState state;
  FrontPanel panel(state);
  for (const uint32_t type : {SDL_MOUSEBUTTONDOWN, SDL_MOUSEBUTTONUP})
    panel.handle(mouseEvent(type, 160, 517), std::chrono::milliseconds(0));
  for (const int passed : {59, 60}) {
    panel.handle(mouseEvent(SDL_MOUSEMOTION, 161, 517), std::chrono::milliseconds(passed));
    EXPECT_EQ(state.touchX, passed < 60 ? 3740u : 3729u);
  }
}

TEST(FrontPanel, ReleasesAHeldKeyAtOnce) {
  PanelState state;
  FrontPanel panel(state);
  const std::chrono::milliseconds start(0), later(500);
  panel.handle(keyEvent(SDL_KEYDOWN, SDL_SCANCODE_0), start);
  panel.handle(keyEvent(SDL_KEYDOWN, SDL_SCANCODE_0), later);  // the key repeats
  EXPECT_TRUE(state.buttons[0].isPressed(later));
  panel.handle(keyEvent(SDL_KEYUP, SDL_SCANCODE_0), later);
  EXPECT_FALSE(state.buttons[0].isPressed(later));
}

TEST(FrontPanel, OverwritesLongNumbersCompletely) {
  PanelState state;
  FrontPanel panel(state), other(state);
  const std::chrono::milliseconds now(0);
  panel.refresh(8'888'888'888'888, now);
  for (FrontPanel* each : {&panel, &other}) each->refresh(1'111'111'111'111, now);
  const auto row = [](FrontPanel& each) { return std::span(each.picture().at(0, 16), 640); };
  EXPECT_TRUE(std::ranges::equal(row(panel), row(other)));
}

TEST(BoardWindow, ShowsChangesAndReportsEvents) {
  for (const int size : {1, 2}) {  // the second picture is twice as high as the screen
    TestDisplay display;
    auto& tasks = kt::TaskQueue::instance();
    SDL_Event latest{};
    const int height = size == 1 ? 50 : 2 * (768 - 40);
    BoardWindow window("", 100, height, [&](const SDL_Event& event) {
      EXPECT_TRUE(tasks.isSimulationThread());
      latest = event;
    });
    Picture picture(100, height);
    const auto update = [&] { return window.update(picture); };
    const auto repeat = [&](const std::function<bool()>& step) {
      for (int tries = 0; tries < 60000; ++tries) {
        if (tasks.serveUntil(step, std::chrono::steady_clock::now() + std::chrono::milliseconds(1)))
          return true;
      }
      return false;
    };
    for (const uint32_t colour : {kWhite, kRed}) {
      picture.fill({10, 20, size, size}, colour);
      ASSERT_TRUE(repeat(update));
      display.push(mouseEvent(SDL_MOUSEMOTION, 10 / size, 20 / size));
      ASSERT_TRUE(repeat([&] { return update() && latest.type == SDL_MOUSEMOTION; }));
      EXPECT_EQ(latest.motion.x, 10);
      EXPECT_EQ(latest.motion.y, 20);
      EXPECT_EQ(display.pixel(10 / size, 20 / size), colour);
      EXPECT_EQ(display.pixel(10 / size + 1, 20 / size), 0u);
      latest = {};
    }
    for (const uint32_t type : {SDL_MOUSEBUTTONDOWN, SDL_MOUSEBUTTONUP}) {  // also without updates
      display.push(mouseEvent(type, 0, 0));
      ASSERT_TRUE(repeat([&] { return latest.type == type; }));
    }
    EXPECT_TRUE(display.canSleep());
    display.push({.type = SDL_QUIT});  // as when a Wayland display is lost
    const auto isReported = [&] {
      update();
      return latest.type == SDL_QUIT;
    };
    const auto soon = std::chrono::steady_clock::now() + std::chrono::milliseconds(50);
    EXPECT_FALSE(tasks.serveUntil(isReported, soon)) << "nobody has closed the window";
  }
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

TEST(RateLimit, KeepsSimulatedTimeFromOvertakingRealTime) {
  const kt::ComponentType board{
      .name = "Board",
      .children = {{"master", kt::MasterClock::type()},
                   {"clock", kt::ClockDivider::type(), {{"mul", 50}}},
                   {"panel", KALU2_Visualisation::type()}},
      .wires = {{"master.clk_out", "clock.clk_in"}, {"clock.clk_out", "panel.clock_50Hz"}},
      .make = kt::make<kt::WroughtComponent>};
  kt::ManualSimulation simulation;
  const auto built = board.instantiate("board", &simulation);
  bool isServed = false;
  kt::TaskQueue::instance().post([&isServed] { isServed = true; });
  using std::chrono::microseconds;
  const auto start = std::chrono::steady_clock::now();
  built->reset(0);
  bool answersEarly = false;
  for (microseconds passed{500}; passed.count() <= 500'000; passed += microseconds(500)) {
    const bool hasNews = passed.count() > 250'000;
    if (hasNews) kt::TaskQueue::instance().post([] {});
    simulation.scheduler.advanceSeconds(0.0005);
    const auto lead = passed - (std::chrono::steady_clock::now() - start);
    ASSERT_LE(lead, microseconds(hasNews ? 7000 : 2000));
    answersEarly |= lead > microseconds(2000);
  }
  EXPECT_TRUE(isServed) << "clients needn't wait";
  EXPECT_TRUE(answersEarly) << "whoever asks needn't wait, either";
}

}  // namespace
