#include <gtest/gtest.h>

#include <cmath>

#include "components/checkpoint.h"
#include "time/clock_divider.h"
#include "time/clock_timer.h"
#include "time/clock_timer_thread.h"
#include "time/manual_scheduler.h"
#include "time/master_clock.h"
#include "time/scheduler_thread.h"

namespace kt {
namespace {

constexpr uint64_t second = 1'000'000'000'000;

/// A board with only clocks: 1 Hz, a fast and a slow one, and a timer on the fast one.
struct Board : WroughtComponent {
  using WroughtComponent::WroughtComponent;
  static const ComponentType& type() {
    static const ComponentType type{.name = "Board",
                                    .children = {{"master", MasterClock::type()},
                                                 {"fast", ClockDivider::type(), {{"mul", 25'000'000}}},
                                                 {"slow", ClockDivider::type(), {{"div", 1000}}},
                                                 {"timer", ClockTimer64::type()}},
                                    .wires = {{"master.clk_out", "fast.clk_in"},
                                              {"fast.clk_out", "slow.clk_in"},
                                              {"fast.clk_out", "timer.clk_in"},
                                              {&Board::rate, "fast.rate"},
                                              {&Board::slow, "slow.clk_out"},
                                              {&Board::timer, "timer.timer_control"},
                                              {"timer.timer_callback", &Board::expired}},
                                    .make = make<Board>};
    return type;
  }
  uint64_t expired() {
    expiries.push_back(simulation->scheduler.getCurrentTime());
    return next;
  }

  ManualSimulation* simulation = nullptr;
  ClockRateControl rate;
  ClockSignal slow;
  TimerControl64 timer;
  std::vector<uint64_t> expiries;
  uint64_t next = 0;
};

struct Clocks : testing::Test {
  Clocks() { board.simulation = &simulation; }

  ManualSimulation simulation;
  std::unique_ptr<WroughtComponent> built = Board::type().instantiate("board", &simulation);
  Board& board = static_cast<Board&>(*built);
};

TEST_F(Clocks, RatesFollowTheirSourceDownTheChain) {
  v1_scheduler::FrequencySource* slow = board.slow.getClock();
  ASSERT_TRUE(slow);
  EXPECT_EQ(slow->getFrequency(), 25'000);
  EXPECT_EQ(slow->getSourcePath(), "master/fast/slow");
  board.rate.set(50'000'000, 1);
  EXPECT_EQ(board.slow.rateInHz(), 50'000);
  simulation.scheduler.advance(second / 2);
  EXPECT_EQ(board.slow.currentTicks(), 25'000u);

  testing::internal::CaptureStdout();
  board.init();  // from now on, it prints its messages
  board.rate.set64(3, 0);
  EXPECT_EQ(slow->getFrequency(), 0) << "a divider of 0 stops the clock";
  EXPECT_NE(testing::internal::GetCapturedStdout().find("setRate(mul=3, div=0)"), std::string::npos);

  FrequencyMultiplier alone("alone", [] {});
  EXPECT_EQ(alone.getValidFrequency(), -1.0);
  EXPECT_EQ(alone.getSourcePath(), "<unconnected>/alone");
}

TEST_F(Clocks, ATimerWithoutAClockSaysSo) {
  const auto timer = ClockTimer::type().instantiate("timer", &simulation);
  timer->init();  // from now on, it prints its messages
  testing::internal::CaptureStdout();
  auto& control = dynamic_cast<TimerControl&>(*timer->lookupPort("timer_control"));
  control.set(5);
  control.set(6);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "WARNING: timer: waits forever: nothing is connected to clk_in\n");
}

TEST_F(Clocks, ADividerReportsItsFrequencyToNewListeners) {
  auto& divider = static_cast<ClockDivider&>(*board.findChild("slow"));
  EventSourceBase* source = divider.trace.sourceByName("frequency");
  ASSERT_TRUE(source);
  std::vector<uint64_t> heard;  // input, output, valid
  KTEventClass& all = source->eventClassFor(0xF);
  const auto listen = [](void* user, const KTEventClass& event, const uint8_t* record) {
    for (size_t i : {1, 2, 3})
      static_cast<std::vector<uint64_t>*>(user)->push_back(event.fieldValue(i, record).number);
  };
  all.registerCallback(listen, &heard);
  EXPECT_EQ(heard, (std::vector<uint64_t>{25'000'000, 25'000, 1}));
  board.rate.set(2500, 1);
  EXPECT_EQ(heard, (std::vector<uint64_t>{25'000'000, 25'000, 1, 2500, 2, 1})) << "2.5 Hz, truncated";
  all.unregisterCallback(listen, &heard);
}

TEST_F(Clocks, AnObserverMayLeaveDuringItsCall) {
  struct Leaver : v1_scheduler::FrequencyObserver {
    void notifyFrequencyChanged(v1_scheduler::FrequencySource& source) override {
      ++told;
      source.removeFrequencyObserver(*this);
    }
    void notifyFrequencySourceDestroyed(v1_scheduler::FrequencySource&) override { ++destroyed; }
    int told = 0, destroyed = 0;
  } first, second, late;
  {
    FrequencyConstant1Hz source("source");
    source.addFrequencyObserver(first);
    source.addFrequencyObserver(first);
    source.addFrequencyObserver(second);
    source.notifyFrequencyObservers();
    source.notifyFrequencyObservers();
    source.addFrequencyObserver(late);
  }
  EXPECT_EQ(first.told, 1);
  EXPECT_EQ(second.told, 1);
  EXPECT_EQ(first.destroyed + second.destroyed, 0);
  EXPECT_EQ(late.destroyed, 1);
}

TEST_F(Clocks, TimersExpireOnTimeAtAnyRate) {
  struct Case {
    uint64_t mul, div, cycles;
  };
  // Simulated time ends after 213 days (64 bits of picoseconds): longer counts would never expire.
  for (const Case& c :
       {Case{1, 1, 1}, Case{1, 1, 1u << 20}, Case{1, 10, 3}, Case{32'768, 1, 32'768}, Case{3, 1, 1},
        Case{25'000'000, 1, 250}, Case{10'000'000'000, 1, 1}, Case{10'000'000'000, 1, 1ull << 40}}) {
    board.expiries.clear();
    board.rate.set64(c.mul, c.div);
    const uint64_t start = simulation.scheduler.getCurrentTime();
    board.timer.set(c.cycles);
    EXPECT_EQ(board.timer.remaining(), c.cycles);
    const auto exact =
        static_cast<uint64_t>(std::llround(static_cast<long double>(c.cycles) * c.div * second / c.mul));
    simulation.scheduler.advance(exact + 10);
    EXPECT_EQ(board.expiries, std::vector{start + exact}) << c.cycles << " at " << c.mul << '/' << c.div;
  }
}

TEST_F(Clocks, ATimerThatWillNeverExpireStillCounts) {
  simulation.scheduler.advance(UINT64_MAX - 10 * second);
  board.timer.set(25'000'000 * 1000ull);
  simulation.scheduler.advance(5 * second);
  EXPECT_EQ(board.timer.remaining(), 25'000'000 * 995ull) << "even if that takes years";
}

TEST_F(Clocks, ARateChangeKeepsTheTicksThatAreLeft) {
  board.rate.set(1000, 1);
  board.timer.set(1000);
  simulation.scheduler.advance(second / 2);
  board.rate.set(2000, 1);
  EXPECT_EQ(board.timer.remaining(), 500u);
  simulation.scheduler.advance(second / 8);
  board.rate.set(0, 1);  // the clock stands still
  simulation.scheduler.advance(second);
  EXPECT_TRUE(board.timer.isSet());
  EXPECT_EQ(board.timer.remaining(), 250u);
  board.rate.set(250, 1);
  board.next = 25;  // periodic from now on
  simulation.scheduler.advance(second + second / 5);
  const uint64_t first = second * 21 / 8;
  EXPECT_EQ(board.expiries, (std::vector{first, first + second / 10, first + second / 5}));
  board.timer.cancel();
  simulation.scheduler.advance(second);
  EXPECT_EQ(board.expiries.size(), 3u);
}

/// Waits for 3 ticks of the clock whenever its timer calls back.
struct SlowOwner : WroughtComponent {
  using WroughtComponent::WroughtComponent;
  static const ComponentType& type() {
    static const ComponentType type{.name = "SlowOwner",
                                    .children = {{"master", MasterClock::type()},
                                                 {"clock", ClockDivider::type(), {{"mul", 1000}}},
                                                 {"timer", ClockTimerThread::type()}},
                                    .wires = {{"master.clk_out", "clock.clk_in"},
                                              {"clock.clk_out", "timer.clk_in"},
                                              {&SlowOwner::timer, "timer.timer_control"},
                                              {"timer.timer_callback", &SlowOwner::expired}},
                                    .make = make<SlowOwner>};
    return type;
  }
  uint32_t expired() {
    const uint64_t tick = second / 1000;
    calls.push_back(scheduler->getCurrentTime() / tick);
    EXPECT_FALSE(timer.isSet());
    if (overtaken) timer.set(1);
    scheduler->wait(3 * tick);
    return std::exchange(overtaken, false) ? 0 : next;
  }

  ManualScheduler* scheduler = nullptr;
  TimerControl timer;
  std::vector<uint64_t> calls;  // in ticks
  uint32_t next = 10;
  bool overtaken = false;  // lets the next expiry come while it waits
};

TEST(ClockTimerThread, LetsItsOwnerWait) {
  ManualSimulation simulation;
  const auto built = SlowOwner::type().instantiate("owner", &simulation);
  auto& owner = static_cast<SlowOwner&>(*built);
  owner.scheduler = &simulation.scheduler;
  owner.init();
  const auto advance = [&](uint64_t ticks) { simulation.scheduler.advance(ticks * second / 1000); };
  owner.timer.set(10);
  advance(40);
  EXPECT_EQ(owner.calls, (std::vector<uint64_t>{10, 23, 36}));
  owner.timer.cancel();
  advance(10);
  owner.timer.cancel();
  advance(50);
  EXPECT_EQ(owner.calls.size(), 3u);

  owner.calls.clear();
  owner.overtaken = true;
  owner.next = 0;
  owner.timer.set(100);
  advance(200);
  EXPECT_EQ(owner.calls, (std::vector<uint64_t>{200, 203})) << "the expiry in between isn't lost";
}

/// Has threads of its own, which count by the clock.
struct ThreadOwner : WroughtComponent {
  using WroughtComponent::WroughtComponent;
  static const ComponentType& type() {
    static const ComponentType type{.name = "ThreadOwner",
                                    .children = {{"master", MasterClock::type()},
                                                 {"clock", ClockDivider::type(), {{"mul", 1000}}},
                                                 {"thread", SchedulerThread::type()}},
                                    .wires = {{"master.clk_out", "clock.clk_in"},
                                              {"clock.clk_out", "thread.clk_in"},
                                              {&ThreadOwner::control, "thread.control"}},
                                    .make = make<ThreadOwner>};
    return type;
  }
  SchedulerThreadControl control;
};

TEST(SchedulerThread, RunsTheWorkOfEachThreadInSimulatedTime) {
  ManualSimulation simulation;
  const auto built = ThreadOwner::type().instantiate("owner", &simulation);
  auto& owner = static_cast<ThreadOwner&>(*built);
  std::vector<std::string> told;
  owner.control.threadProc.addBinding([&](uint32_t id, void* data) {
    if (data) owner.control.waitTicks(*static_cast<uint64_t*>(data));
    told.push_back(std::to_string(id) + " at " +
                   std::to_string(simulation.scheduler.getCurrentTime() * 1000 / second));
  });
  owner.init();
  uint64_t shortly = 5, later = 10;
  owner.control.setupThread(7, &later, nullptr);
  const SchedulerThreadParameters small{.stackSize = 65536};
  owner.control.setupThread(7, &shortly, &small);
  simulation.scheduler.advance(second);
  EXPECT_EQ(told, (std::vector<std::string>{"0 at 0", "7 at 5", "7 at 10"}));

  auto& clock = static_cast<ClockDivider&>(*owner.findChild("clock"));
  clock.setRate(0, 1);
  owner.control.setupThread(8, &shortly, nullptr);
  simulation.scheduler.advance(second);
  clock.setRate(1000, 1);
  simulation.scheduler.advance(second);
  EXPECT_EQ(told.back(), "8 at 2005") << "it has waited for the clock";
}

TEST_F(Clocks, ATimerSurvivesACheckpoint) {
  Component& timer = *board.findChild("timer");
  const auto saved = [&] {
    JSONValue document = JSONValue::makeObject();
    cp::SerializationInterface state(document, true);
    timer.control().serializeState("timer", &state);
    return document.at("timer").getString();
  };
  const auto restore = [&](const char* text) {
    JSONValue document = JSONValue::Object{{"timer", text}};
    cp::SerializationInterface state(document, false);
    timer.control().serializeState("timer", &state);
  };
  EXPECT_EQ(saved(), "None");
  restore("1234");
  EXPECT_EQ(saved(), "1234");
  restore("12x4");
  EXPECT_EQ(saved(), "None") << "a damaged state must not make the timer expire";
}

}  // namespace
}  // namespace kt
