// The system counter with a timer and a watchdog on it, as the subsystem has them.
#include <gtest/gtest.h>

#include <chrono>
#include <random>

#include "bus/interconnect/bus_decoder.h"
#include "components/checkpoint.h"
#include "foundations/tasks.h"
#include "foundations/test_folder.h"
#include "peripherals/device_bench.h"
#include "peripherals/timers/generic_timer.h"
#include "peripherals/timers/generic_watchdog.h"
#include "peripherals/timers/system_counter.h"

namespace {

constexpr uint64_t kControl = 0x0000, kReadFrame = 0x1000;  // of the counter
constexpr uint64_t kTimerControl = 0x2000, kTimer = 0x3000, kRestricted = 0x4000, kUnconnected = 0x5000;
constexpr uint64_t kWatchdog = 0x6000, kRefresh = 0x7000;

const kt::ComponentType& clockwork() {
  static const kt::ComponentType type{
      .name = "Clockwork",
      .ports = {kt::ownPort<tq::Bus>("tqbus"), kt::ownPort<kt::ClockSignal>("clk_in"),
                kt::ownPort<kt::Signal>("irq"), kt::ownPort<kt::Signal>("reset")},
      .children = {{"decoder", tq::BusDecoder::type()},
                   {"counter", MemoryMappedCounterModule::type()},
                   {"timer", MemoryMappedGenericTimer::type()},
                   {"watchdog", MemoryMappedGenericWatchdog::type()}},
      .wires = {{"tqbus", "decoder.tqbus_s"},
                {"clk_in", "counter.clk_in"},
                {"counter.cntvalueb", "timer.cntvalueb"},
                {"counter.cntvalueb", "watchdog.cntvalueb"},
                {"timer.cntpsirq[0]", "irq"},
                {"watchdog.WS1", "reset"}},
      .addressRanges = {{"decoder", kControl, kControl + 0xFFF, "counter.tqbus_control_s"},
                        {"decoder", kReadFrame, kReadFrame + 0xFFF, "counter.tqbus_read_s"},
                        {"decoder", kTimerControl, kTimerControl + 0xFFF, "timer.tqbus_ctlbase_s"},
                        {"decoder", kTimer, kTimer + 0xFFF, "timer.tqbus_base_s[0]"},
                        {"decoder", kRestricted, kRestricted + 0xFFF, "timer.tqbus_el0base_s[0]"},
                        {"decoder", kUnconnected, kUnconnected + 0xFFF, "timer.tqbus_base_s[1]"},
                        {"decoder", kWatchdog, kWatchdog + 0xFFF, "watchdog.ctl_tqbus_s"},
                        {"decoder", kRefresh, kRefresh + 0xFFF, "watchdog.ref_tqbus_s"}},
      .make = kt::make<kt::WroughtComponent>};
  return type;
}

struct Clockwork : DeviceBench {
  explicit Clockwork(kt::Params params = {}) : DeviceBench(clockwork(), with(std::move(params))) {
    connectClock("clk_in", 100'000'000);
    device->control().message.addBinding([this](const std::string& text, int) { messages += text + "\n"; });
    start();
  }
  static kt::Params with(kt::Params params) {
    const kt::Params defaults{{"timer.num_timers", "2"},
                              {"timer.bypass_ctlbase", "true"},
                              {"timer.cntel0acr_implemented", "1"},
                              {"watchdog.product_id", "0x1234"},
                              {"counter.non_arch_start_at_default", "true"},
                              {"counter.has_counter_scaling", "true"}};
    for (const auto& [name, value] : defaults) {
      if (!params.has(name)) params[name] = value;
    }
    return params;
  }
  uint64_t read64(uint64_t address) {
    uint64_t value = 0xBAD;
    EXPECT_TRUE(bus->read64(address, value)) << std::hex << address;
    return value;
  }

  std::string messages;
  SignalProbe irq{port<kt::Signal>("irq")}, reset{port<kt::Signal>("reset")};
};

TEST(GenericTimer, FiresAtItsCompareValueAndReloads) {
  Clockwork board;
  board.write(kTimer + 0x28, 1000);
  board.write(kTimer + 0x2C, 1);
  EXPECT_TRUE(board.bus->write64(kRestricted + 0x20, 5'000'000'000)) << "ignored: nothing is granted";
  board.advance(999);
  EXPECT_EQ(board.read(kTimer + 0x2C), 1u);
  board.advance(2);
  EXPECT_EQ(board.read(kTimer + 0x2C), 5u);
  EXPECT_TRUE(board.irq.isActive);
  board.write(kTimer + 0x14, 1 << 9);
  EXPECT_TRUE(board.bus->write64(kRestricted + 0x20, 5'000'000'000));
  EXPECT_EQ(board.read64(kTimer + 0x20), 5'000'000'000);
  EXPECT_FALSE(board.irq.isActive);

  board.write(kTimer + 0x48, 300);
  board.write(kTimer + 0x4C, 1);
  const uint32_t next = board.read(kTimer + 0x40);
  board.write(kTimer + 0x20, 777);
  EXPECT_EQ(board.read(kTimer + 0x20), 777u);
  EXPECT_EQ(board.read(kTimer + 0x40), next) << "only its own control register changes it";
  board.advance(301);
  EXPECT_TRUE(board.irq.isActive);
  board.write(kTimer + 0x4C, 1);
  EXPECT_FALSE(board.irq.isActive);

  board.advance(301);
  board.write(kTimer + 0x2C, 0);
  board.write(kTimer + 0x4C, 1);
  board.write(kTimer + 0x2C, 1);
  EXPECT_FALSE(board.irq.isActive);
  board.advance(301);
  EXPECT_TRUE(board.irq.isActive) << "although the timer was enabled last";

  board.write(kUnconnected + 0x28, 1);
  board.write(kUnconnected + 0x2C, 1);
  board.advance(10);
  EXPECT_EQ(board.read(kUnconnected + 0x2C), 1u) << "its interrupt isn't connected";
}

TEST(GenericTimer, ChecksWidthSecurityAndAddress) {
  Clockwork board({{"timer.bypass_ctlbase", "false"}});
  uint8_t byte = 0;
  board.write(kTimerControl, 0x12345678);
  EXPECT_TRUE(board.bus->read8(kTimerControl + 1, byte));
  EXPECT_EQ(byte, 0x78) << "the lowest bits, whatever the address";
  EXPECT_FALSE(board.bus->write8(kTimer + 0x2C, 1));
  board.bus->setNonSecure(true);
  EXPECT_TRUE(board.bus->write8(kTimer + 0x2C, 1)) << "a closed frame accepts all writes";
  EXPECT_EQ(board.read(kTimer + 0xFE0), 0u);
  board.write(kTimerControl, 1);
  board.bus->setNonSecure(false);
  EXPECT_EQ(board.read(kTimer + 0xFE0), 0xA2u);
  board.write(kTimer + 0x00, 1);
  board.write(kTimer + 0x18, 1);
  EXPECT_EQ(board.messages,
            "timer: attempt to write CNTFRQ from non-secure mode\n"
            "timer: CNTBase0 access(write) error: register 0x0 (CNTPCT_L) is read-only\n"
            "timer: CNTBase0 access(write) error: invalid address 0x18\n");
}

TEST(GenericWatchdog, WarnsThenResetsAndReportsMisuse) {
  Clockwork board;
  board.write(kWatchdog + 0x08, 100);
  board.write(kWatchdog + 0x00, 1);
  board.advance(90);
  board.write(kRefresh, 1);
  board.advance(90);
  EXPECT_EQ(board.read(kWatchdog), 1u);
  board.advance(20);
  EXPECT_EQ(board.read(kWatchdog), 3u);
  EXPECT_FALSE(board.reset.isActive);
  board.advance(110);
  EXPECT_EQ(board.read(kWatchdog), 7u);
  EXPECT_TRUE(board.reset.isActive);

  uint16_t half = 0;
  board.write(kWatchdog + 0x08, 0x12345678);
  EXPECT_TRUE(board.bus->read16(kWatchdog + 0x0A, half));
  EXPECT_EQ(half, 0x5678);
  EXPECT_EQ(board.read(kWatchdog + 0xFCC), 0x3400043Bu);
  board.bus->setNonSecure(true);
  EXPECT_TRUE(board.bus->write8(kWatchdog, 0));
  EXPECT_EQ(board.read(kWatchdog + 4), 0u);
  board.bus->setNonSecure(false);
  EXPECT_EQ(board.messages, "") << "non-secure accesses are ignored silently";
  EXPECT_EQ(board.read(kWatchdog + 4), 0u);
  board.write(kWatchdog + 4, 0);
  board.write(kRefresh + 4, 0);
  EXPECT_EQ(board.messages,
            "watchdog: Control Frame access(read) error: Invalid address 0x4\n"
            "watchdog: Refresh Frame access(write) error: invalid address 0x4\n");
}

TEST(GenericWatchdog, NeedsNoCallForEveryRefresh) {
  Clockwork board;
  int calls = 0;
  kt::CounterInterface other;
  other.signalUpdate.addBinding([&] { ++calls; });
  board.port<kt::CounterInterface>("counter.cntvalueb").connectTo(other);
  board.write(kWatchdog + 0x08, 1000);
  board.write(kWatchdog, 1);
  for (int i = 0; i < 500; ++i) {
    board.advance(10);
    board.write(kRefresh, 1);
  }
  EXPECT_LT(calls, 10);
  board.advance(990);
  EXPECT_EQ(board.read(kWatchdog), 1u);
  board.advance(20);
  EXPECT_EQ(board.read(kWatchdog), 3u);
}

TEST(SystemCounter, ContinuesFromTheCountThatSoftwareSets) {
  Clockwork board;
  board.advance(1000);
  EXPECT_EQ(board.read(kReadFrame), 1000u);
  EXPECT_FALSE(board.bus->write32(kReadFrame, 1));
  EXPECT_FALSE(board.bus->write64(kControl, 1));
  board.write(kControl, 0);
  EXPECT_TRUE(board.bus->write64(kControl + 0x08, 0x1'0000'2FFF));
  board.write(kTimer + 0x24, 1);
  board.write(kTimer + 0x20, 0x3000);
  board.write(kTimer + 0x2C, 1);
  board.write(kControl, 1);
  board.advance(2);
  EXPECT_TRUE(board.irq.isActive);
  EXPECT_EQ(board.read64(kControl + 0x08), 0x1'0000'3001);
  board.write(kControl, 0);
  board.write(kControl + 0x0C, 0);
  board.write(kControl + 0x10, 2 << 24);
  board.write(kControl, 1 | 1 << 2);
  board.advance(100);
  EXPECT_EQ(board.read64(kControl + 0x08), 0x30C9) << "only time from now on counts twice";
}

TEST(SystemCounter, CallsTimersAtTheirCountWhateverItsScale) {
  Clockwork board;
  const struct {
    uint32_t scale;
    double ticks;  // for 1000 counts
  } cases[] = {{2 << 24, 500}, {1 << 23, 2000}, {3 << 23, 667}, {0, 1e6}};
  for (const auto& [scale, ticks] : cases) {
    board.write(kControl, 0);
    board.write(kControl + 0x10, scale);
    board.write(kControl, 1);
    board.write(kTimer + 0x28, 1000);
    board.write(kTimer + 0x2C, 1);
    board.write(kControl, 1 | 1 << 2);  // the timer is set already
    board.advance(ticks - 2);
    EXPECT_FALSE(board.irq.isActive) << std::hex << scale;
    board.advance(4);
    EXPECT_EQ(board.irq.isActive, scale != 0) << std::hex << scale;
  }
}

TEST(SystemCounter, FollowsTheHostsClock) {
  using Clock = std::chrono::steady_clock;
  const auto ticksIn = [](Clock::duration time) { return std::chrono::duration<double>(time).count() * 1e8; };
  Clockwork board({{"counter.use_real_time", "true"}});
  const auto start = Clock::now();
  const uint32_t before = board.read(kReadFrame);
  const auto afterwards = Clock::now();
  EXPECT_LT(before, 1'000'000'000u);
  board.write(kTimer + 0x28, 2'000'000);  // 20 ms
  board.write(kTimer + 0x2C, 1);
  const auto isDue = [&] {
    board.advance(0);  // timers only expire while the simulation runs
    return board.irq.isActive;
  };
  EXPECT_TRUE(kt::TaskQueue::instance().serveUntil(isDue, start + std::chrono::seconds(20)));
  const auto end = Clock::now();
  EXPECT_GE(end - start, std::chrono::milliseconds(20));
  const uint32_t counted = board.read(kReadFrame) - before;
  EXPECT_GE(counted, 2'000'000u);
  EXPECT_GE(counted, ticksIn(end - afterwards) - 1);
  EXPECT_LE(counted, ticksIn(Clock::now() - start) + 1);
}

TEST(SystemCounter, CallsForSignalsAndForEventsSeparately) {
  DeviceBench counter(MemoryMappedCounterModule::type(), {{"non_arch_start_at_default", "true"}},
                      "tqbus_control_s");
  kt::CounterInterface user;
  std::string calls;
  user.signalUpdate.addBinding([&] { calls += 's'; });
  user.eventUpdate.addBinding([&] {
    calls += 'e';
    for (const uint64_t next : {200, 300})
      if (user.getCounterValue() < next) user.requestEventUpdate(next);
  });
  counter.port<kt::CounterInterface>("cntvalueb").connectTo(user);
  counter.connectClock("clk_in", 100'000'000);
  counter.start();
  for (const uint64_t at : {200, 100, 100}) user.requestEventUpdate(at);
  user.requestSignalUpdate(150);
  const std::pair<double, const char*> story[] = {
      {90, ""}, {20, "e"}, {50, "es"}, {50, "ese"}, {100, "esee"}};
  for (const auto& [ticks, expected] : story) {
    counter.advance(ticks);
    EXPECT_EQ(calls, expected) << user.getCounterValue();
  }
  user.requestEventUpdate(5);
  EXPECT_EQ(calls, "eseee") << "called at once for a count that has passed";
}

cp::Checkpoint& checkpointOf(Clockwork& board) {
  kt::KUMOMap views;
  board.device->populateKUMOMap(views, "");
  return *eslapi::obtain<cp::Checkpoint>(views.at("device.counter"));
}

TEST(SystemCounter, ContinuesFromACheckpointWithEitherClock) {
  const kt::TestFolder folder;
  const cp::Files files{folder.path.string(), "counter"};
  const kt::Params clocks[] = {{}, {{"counter.use_real_time", "true"}}};
  for (const kt::Params& before : clocks) {
    Clockwork saved(before);
    saved.write(kControl, 0);
    saved.write(kControl + 0x0C, 7);
    saved.write(kControl, 1);
    saved.advance(1000);
    EXPECT_EQ(checkpointOf(saved).save(files), "");
    for (const kt::Params& after : clocks) {
      Clockwork restored(after);
      EXPECT_EQ(checkpointOf(restored).restore(files), "");
      const uint64_t count = restored.read64(kControl + 0x08);
      EXPECT_EQ(count >> 32, 7u) << "from " << before.size() << " to " << after.size();
      restored.advance(1000);
      EXPECT_GT(restored.read64(kControl + 0x08), count);
    }
  }
}

TEST(SystemCounter, NeverCallsForItsLastCountAfterALaterStateIsRestored) {
  const kt::TestFolder folder;
  const cp::Files files{folder.path.string(), "counter"};
  Clockwork later, board;
  later.advance(1000);
  EXPECT_EQ(checkpointOf(later).save(files), "");
  board.write(kTimer + 0x2C, 1);
  board.bus->write64(kTimer + 0x20, ~uint64_t{0});
  EXPECT_EQ(checkpointOf(board).restore(files), "");
  board.advance(10);
  EXPECT_FALSE(board.irq.isActive);
}

TEST(SystemCounter, CallsEverybodyInTimeWhateverHappensToIt) {
  const kt::TestFolder folder;
  const cp::Files files{folder.path.string(), "counter"};
  Clockwork board;
  EXPECT_EQ(checkpointOf(board).save(files), "");
  auto& reset = board.port<kt::Signal>("counter.counter_reset");
  std::mt19937 random;
  auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
  auto setCounter = [&](uint64_t count, uint32_t scale) {
    board.write(kControl, 0);
    board.bus->write64(kControl + 0x08, count);
    board.write(kControl + 0x10, scale);
    board.write(kControl, 1 | 1 << 2);
  };
  auto untilWarning = [&] { return board.read(kWatchdog + 0x10) - board.read(kReadFrame); };
  board.write(kTimer + 0x28, 1000);
  board.write(kWatchdog, 1);
  int timeouts = 0, warnings = 0;
  for (int step = 0; step < 5000 && !testing::Test::HasFailure(); ++step) {
    SCOPED_TRACE(step);
    switch (below(16)) {
      case 0:
        setCounter(below(20'000), (1 + below(8)) << 22);
        break;
      case 1:
        reset.drive(true);
        break;
      case 2: {
        board.advance(2);  // lets everything expire that the counter has jumped over
        const uint32_t left = board.read(kTimer + 0x28), leftToWarning = untilWarning();
        EXPECT_EQ(below(2) ? checkpointOf(board).save(files) : checkpointOf(board).restore(files), "");
        EXPECT_EQ(board.read(kTimer + 0x28), left) << "a checkpoint doesn't change the time that is left";
        EXPECT_EQ(untilWarning(), leftToWarning);
        break;
      }
      case 3:
        board.write(kWatchdog + 0x08, 1 + below(3000));
        board.write(kWatchdog, 1);
        break;
      case 4:
        board.write(kTimer + 0x2C, below(2));
        break;
      case 5:
      case 6:
        board.write(kTimer + 0x28, below(3000));
        break;
      case 7:
      case 8:
        board.write(kRefresh, 1);
        break;
      default:
        const bool wasReached = board.read(kTimer + 0x2C) & 4, hadWarned = board.read(kWatchdog) & 2;
        const uint64_t timeout = board.read64(kTimer + 0x20), warning = board.read(kWatchdog + 0x10);
        board.advance(2 + below(1000));
        const uint64_t now = board.read64(kControl + 0x08);
        const uint32_t timer = board.read(kTimer + 0x2C), watchdog = board.read(kWatchdog);
        const bool isReached = (timer & 1 && timeout <= now) || wasReached;
        EXPECT_EQ(timer & 4, isReached ? 4u : 0u);
        EXPECT_EQ(board.irq.isActive, isReached && timer & 1);
        EXPECT_EQ(watchdog & 2, (watchdog & 1 && warning <= now) || hadWarned ? 2u : 0u);
        timeouts += isReached && !wasReached;
        warnings += watchdog & 2 && !hadWarned;
    }
  }
  EXPECT_GT(timeouts, 50);
  EXPECT_GT(warnings, 50);
}

}  // namespace
