#include "runtime/scheduler/scheduler_mapping.h"

#include <functional>
#include <stdexcept>
#include <vector>

#include "runtime/simulation_fixture.h"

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

struct Scheduler : Simulation {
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
  signal->notify();  // nobody waits yet: lost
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
}

}  // namespace
}  // namespace scx
