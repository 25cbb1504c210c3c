#include "runtime/scheduler/scheduler_mapping.h"

#include <malloc.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <random>
#include <stdexcept>
#include <thread>
#include <vector>

#include "runtime/report_handler.h"
#include "runtime/simulation_fixture.h"
#include "time/frequency.h"

extern "C" [[gnu::weak]] int sc_main(int, char**) { return 0; }

namespace scx {
namespace {

using kt::v1_scheduler::SchedulerThread;
using kt::v1_scheduler::ThreadProperty;
using kt::v1_scheduler::Timer;

struct Body : kt::v1_scheduler::SchedulerRunnable {
  explicit Body(std::function<void()> work) : work(std::move(work)) {}
  void threadProc() override { work(); }
  std::function<void()> work;
};

/// Runs ahead of the others within its quantum, as a processor does.
struct Ahead : Body {
  using Body::Body;
  std::optional<uint64_t> getThreadProperty(ThreadProperty property) const override {
    return property == ThreadProperty::LocalTime ? std::optional(lead) : std::nullopt;
  }
  void breakQuantum(uint64_t) override { ++breaks; }
  uint64_t lead = 300;
  int breaks = 0;
};

struct Scheduler : Simulation {
  Scheduler() : Simulation({{"QUARNEL_DISABLE_TA", "1"}}) {}  // the scheduler sets quanta, as in the program

  void thread(std::function<void()> work) {
    bodies.push_back(std::make_unique<Body>(std::move(work)));
    threads.push_back(scheduler->createThread("thread" + std::to_string(threads.size()), *bodies.back()));
    threads.back()->start();
  }
  uint64_t now() const { return scheduler->getCurrentTime(); }
  void runUntil(uint64_t ticks) {
    auto end = scheduler->createTimer("end", [this] { return controller->shutdown(), 0; });
    end->set(ticks);
    sc_core::sc_start();
  }

  std::vector<std::unique_ptr<Body>> bodies;
  std::vector<std::unique_ptr<SchedulerThread>> threads;
};

TEST_F(Scheduler, ThreadsAndTimersTakeTurnsInSimulatedTime) {
  std::vector<std::pair<uint64_t, char>> log;
  auto signal = scheduler->createThreadSignal("go");
  signal->notify();  // has no effect, because nobody waits yet
  thread([&] {
    EXPECT_EQ(scheduler->getCurrentThread(), threads[0].get());
    for (int i = 0; i < 3; ++i) {
      log.push_back({now(), 'a'});
      scheduler->wait(100);
    }
    signal->notify();
  });
  thread([&] {
    scheduler->wait(*signal);
    log.push_back({now(), 'b'});
    EXPECT_EQ(scheduler->getCurrentThread(), threads[1].get());
    throw std::runtime_error("only this thread ends");
  });
  std::unique_ptr<Timer> timer = scheduler->createTimer("periodic", [&]() -> uint64_t {
    EXPECT_FALSE(timer->isSet());
    EXPECT_EQ(scheduler->getCurrentThread(), nullptr);
    log.push_back({now(), 't'});
    return now() < 500 ? 250 : 0;
  });
  timer->set(50);
  runUntil(1000);
  EXPECT_EQ(log, (std::vector<std::pair<uint64_t, char>>{
                     {0, 'a'}, {50, 't'}, {100, 'a'}, {200, 'a'}, {300, 't'}, {300, 'b'}, {550, 't'}}));
  EXPECT_EQ(now(), 1000u);
  EXPECT_EQ(getReportHandler().componentFailures, 1u);
}

TEST_F(Scheduler, ATimerThatItsCallbackSetsToZeroLetsOthersRun) {
  bool hasRun = false;
  thread([&] {
    scheduler->wait(100);
    hasRun = true;
    scheduler->wait(100);
    controller->shutdown();  // not by a timer: if the first one hangs, so do the others
  });
  int calls = 0;
  std::unique_ptr<Timer> timer = scheduler->createTimer("polling", [&] {
    if (++calls < 10 && !hasRun) timer->set(0);
    return 0;
  });
  timer->set(100);
  sc_core::sc_start();
  EXPECT_EQ(calls, 2);
}

TEST_F(Scheduler, ATimerThatAThreadSetsToZeroKeepsItsPeriod) {
  std::vector<uint64_t> times;
  auto timer = scheduler->createTimer("periodic", [&] { return times.push_back(now()), 100; });
  thread([&] { scheduler->wait(50), timer->set(0); });
  runUntil(300);
  EXPECT_EQ(times, (std::vector<uint64_t>{51, 150, 250}));  // the thread has run the first tick
}

TEST_F(Scheduler, CancelledTimersFreeTheirMemoryAfterASecond) {
  auto timer = scheduler->createTimer("far", [] { return 0; });
  std::vector<size_t> used;
  thread([&] { scheduler->wait(uint64_t{1} << 44); });  // the next event, which SystemC looks at
  thread([&] {
    for (int round = 0; round < 3; ++round) {
      for (int i = 0; i < 10000; ++i) timer->set(uint64_t{1} << 62), timer->cancel();
      scheduler->wait(uint64_t{1} << 41);
      used.push_back(mallinfo2().uordblks);
    }
    controller->shutdown();  // not by a timer: that would be due first
  });
  sc_core::sc_start();
  EXPECT_LT(used.at(2), used[0] + 10000);
}

TEST_F(Scheduler, TimersAndSignalsStartAtTheTimeOfTheCallingThread) {
  std::vector<uint64_t> times;
  auto timer = scheduler->createTimer("timer", [&] { return times.push_back(now()), 0; });
  auto signal = scheduler->createThreadSignal("go");
  thread([&] {
    scheduler->wait(*signal);
    times.push_back(now());
  });
  Ahead ahead([&] {
    scheduler->wait(100);
    timer->set(1000);
    EXPECT_EQ(timer->remaining(), 1000u);
    EXPECT_EQ(kt::timeOfCaller(*scheduler), 400u);
    signal->notify();
    kt::TaskQueue::instance().post([&] { times.push_back(now()); });
    EXPECT_EQ(ahead.breaks, 3) << "it must know what is due before its quantum ends";
    ahead.lead = 5000;
    EXPECT_EQ(timer->remaining(), 1u) << "still set";
    scheduler->wait(ahead.lead);
  });
  const auto processor = scheduler->createThread("processor", ahead);
  processor->start();
  runUntil(10'000);
  EXPECT_EQ(times, (std::vector<uint64_t>{400, 1400, 5100}));
}

TEST_F(Scheduler, TasksOfOtherThreadsFindNoThreadAhead) {
  std::minstd_rand random;
  uint64_t reached = 0;
  Ahead ahead([&] {
    for (;;) {
      ahead.lead = random() % 1000 + 1;
      reached = now() + ahead.lead;
      scheduler->wait(ahead.lead);
    }
  });
  const auto processor = scheduler->createThread("processor", ahead);
  processor->start();
  int visits = 0;
  std::vector<std::unique_ptr<Timer>> timers;
  for (int i = 0; i < 10; ++i) {
    timers.push_back(scheduler->createTimer("timer", [&] {
      kt::TaskQueue::instance().post(
          [&] {
            EXPECT_EQ(reached, now());
            ++visits;
          },
          &visits);
      return random() % 5000 + 1;
    }));
    timers.back()->set(1);
  }
  runUntil(1'000'000);
  kt::TaskQueue::instance().withdraw(&visits);
  EXPECT_GT(visits, 1000);
}

TEST_F(Scheduler, QuantaEndWhereSomethingElseIsDue) {
  struct Case {
    uint64_t start, minSyncLatency, event, expected;
  };
  auto timer = scheduler->createTimer("event", [] { return 0; });
  scheduler->setGlobalQuantum(10'000);
  thread([&] {
    uint64_t quantum = 0;
    for (const Case& c :
         {Case{2500, 0, 1000, 1000}, Case{2500, 0, 0, 7500}, Case{2500, 1000, 7000, 7500},
          Case{2500, 1000, 500, 1000}, Case{2500, 1000, 2000, 2000}, Case{8500, 1000, 1200, 1500}}) {
      scheduler->wait((quantum += 10'000) + c.start - now());
      scheduler->setMinSyncLatency(c.minSyncLatency);
      if (c.event) timer->set(c.event);
      EXPECT_EQ(scheduler->getNextSyncPoint(), c.expected) << "event in " << c.event;
      std::thread([] { kt::TaskQueue::instance().post([] {}); }).join();  // must change nothing
      EXPECT_EQ(scheduler->getNextSyncPoint(), c.expected) << "event in " << c.event;
    }
    timer->set(0);
    EXPECT_EQ(scheduler->getTimeToNextEvent(), 1u) << "what is due at once mustn't be overlooked";
  });
  runUntil(1'000'000);
}

TEST_F(Scheduler, AThreadCountsItsQuantumInItsOwnClock) {
  struct Processor : Body {
    using Body::Body;
    bool setThreadProperty(ThreadProperty property, uint64_t value) override {
      return properties[property] = value, true;
    }
    std::optional<uint64_t> getThreadProperty(ThreadProperty property) const override {
      if (property == ThreadProperty::StackSize) return 4 << 20;
      return {};
    }
    std::map<ThreadProperty, uint64_t> properties;
  };
  scheduler->setGlobalQuantum(10'000'000);  // 10 us
  kt::FrequencyConstant1Hz hertz("hertz");
  kt::FrequencyMultiplier clock("clock", [] {});
  clock.setRatio(100e6);
  clock.setParent(&hertz);
  kt::GlobalFrequencySource ticks(*scheduler);
  std::unique_ptr<SchedulerThread> thread;
  Processor processor([&] {
    std::array<char, 3 << 20> deep;
    deep.fill(1);
    EXPECT_EQ(std::ranges::count(deep, 1), 3 << 20) << "the stack is as large as it was asked to be";
    EXPECT_EQ(processor.properties[ThreadProperty::DefaultQuantumSize], 1000u);
    scheduler->wait(9'000'000);
    EXPECT_EQ(processor.properties[ThreadProperty::BreakQuantum], 100u);
    thread->setFrequency(&ticks);
    scheduler->wait(0);
    EXPECT_EQ(processor.properties[ThreadProperty::BreakQuantum], 1'000'000u);
    thread->setFrequency(&clock);
    clock.setRatio(200e6);
    scheduler->wait(0);
    EXPECT_EQ(processor.properties[ThreadProperty::BreakQuantum], 200u);
  });
  thread = scheduler->createThread("processor", processor);
  thread->start();
  EXPECT_EQ(processor.properties[ThreadProperty::DefaultQuantumSize], 1u) << "no clock: slow, but it moves";
  thread->setFrequency(&clock);
  runUntil(100'000'000);
  EXPECT_EQ(processor.properties[ThreadProperty::BreakQuantum], 200u);
}

}  // namespace
}  // namespace scx
