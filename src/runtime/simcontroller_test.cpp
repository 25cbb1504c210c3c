#include "runtime/simcontroller.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "runtime/simulation_fixture.h"

namespace scx {
namespace {

using namespace std::chrono_literals;

/// Counts the calls that the engine would get, and lets other threads wait for them.
class Log : public scx_simcallback_if {
 public:
  int running() { return get(running_); }
  int stopped() { return get(stopped_); }
  void awaitRunning(int count) { await(running_, count); }
  void awaitStopped(int count) { await(stopped_, count); }
  void awaitIdle(int count) { await(idle_, count); }

 private:
  void notify_running() override { add(running_); }
  void notify_stopped() override { add(stopped_); }
  void notify_idle() override { add(idle_); }

  void add(int& count) {
    std::lock_guard lock(mutex_);
    ++count;
    changed_.notify_all();
  }
  int get(const int& count) {
    std::lock_guard lock(mutex_);
    return count;
  }
  void await(const int& count, int least) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return count >= least; });
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  int running_ = 0, stopped_ = 0, idle_ = 0;
};

struct Controller : Simulation {
  Controller() { controller->add_callback(log); }
  ~Controller() override { controller->remove_callback(log); }
  /// Keeps simulated time going until something ends the run.
  void beatForever() {
    beat = scheduler->createTimer("beat", [this] { return ++beats, 1000; });
    beat->set(1000);
  }

  Log log;
  std::unique_ptr<kt::v1_scheduler::Timer> beat;
  std::atomic<uint64_t> beats = 0;
};

TEST_F(Controller, ServesAnotherThreadTenThousandTimes) {
  beatForever();
  constexpr int rounds = 10'000;
  int calls = 0;
  std::thread client([&] {
    for (int i = 1; i <= rounds; ++i) {
      controller->stop();
      log.awaitStopped(i);
      const uint64_t frozen = beats;
      EXPECT_TRUE(kt::TaskQueue::instance().run([&] { ++calls; }));
      EXPECT_FALSE(controller->is_running());
      EXPECT_EQ(beats, frozen);
      controller->run();
      if (i % 2) continue;  // every second stop comes before the simulation has continued
      log.awaitRunning(i);
      EXPECT_TRUE(kt::TaskQueue::instance().run([&] { ++calls; }));
      EXPECT_EQ(calls, i / 2 * 3);
    }
    controller->shutdown();
  });
  sc_core::sc_start();
  client.join();
  EXPECT_EQ(calls, rounds * 3 / 2);
  EXPECT_EQ(log.stopped(), rounds);
}

TEST_F(Controller, ARunBeforeThePauseCancelsIt) {
  beatForever();
  controller->stop();
  controller->run();  // as when a program starts without a debugger
  auto client = scheduler->createTimer("client", [this] { return controller->stop(), controller->run(), 0; });
  client->set(5'000);
  auto end = scheduler->createTimer("end", [this] { return controller->shutdown(), 0; });
  end->set(10'000);
  sc_core::sc_start();
  EXPECT_EQ(log.stopped(), 0);
  EXPECT_EQ(log.running(), 2) << "somebody may wait to hear that it runs";
  EXPECT_EQ(scheduler->getCurrentTime(), 10'000u);
}

TEST_F(Controller, DoesNotRunBetweenTheStepsOfAnotherProgram) {
  beatForever();
  bool ran = false;
  const auto timer = scheduler->createTimer("timer", [&] { return ran = controller->is_running(), 0; });
  timer->set(500);
  sc_core::sc_start(1, sc_core::SC_NS);
  EXPECT_TRUE(ran);
  EXPECT_FALSE(controller->is_running());
}

TEST_F(Controller, PausesOnceForSeveralRequests) {
  struct Processor final : kt::v1_scheduler::SchedulerRunnable, scx_simcallback_if {
    explicit Processor(Controller& test) : test(test) {}
    void threadProc() override {
      // It has reached a breakpoint, and gets the stop when simulated time has caught up.
      test.controller->stop();
      test.scheduler->wait(1000);
      test.scheduler->stopAcknowledge(*this);
      test.controller->shutdown();
    }
    bool stopRequest() override { return true; }
    void notify_stopped() override { test.controller->run(); }
    Controller& test;
  } processor(*this);
  controller->add_callback(processor);
  const auto thread = scheduler->createThread("processor", processor);
  thread->start();
  const auto client = scheduler->createTimer("client", [this] { return controller->stop(), 0; });
  client->set(500);
  sc_core::sc_start();
  EXPECT_EQ(log.stopped(), 1);
  EXPECT_EQ(log.running(), 1);
  controller->remove_callback(processor);
}

TEST_F(Controller, APausedSimulationIdlesAndCanBeEnded) {
  beatForever();
  controller->stop();  // before the first step of the simulation
  std::thread client([&] {
    log.awaitIdle(2);
    EXPECT_EQ(beats, 0u);
    controller->shutdown();
    controller->shutdown();
  });
  sc_core::sc_start();
  client.join();
  EXPECT_EQ(log.stopped(), 1);
  EXPECT_EQ(log.running(), 0);
}

TEST_F(Controller, ASleepingSimulationWaitsForTheWorldOutside) {
  int keys = 0;
  std::thread client([&] {
    std::this_thread::sleep_for(5ms);
    EXPECT_TRUE(kt::TaskQueue::instance().run([&] { ++keys; }));
    controller->shutdown();
  });
  sc_core::sc_start();  // no event is due, now or ever
  client.join();
  EXPECT_EQ(keys, 1);
}

}  // namespace
}  // namespace scx
