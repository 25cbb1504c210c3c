#include "foundations/tasks.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>
#include <vector>

namespace kt {
namespace {

// The test's own thread is the simulation thread.
struct Tasks : testing::Test {
  void SetUp() override { queue.adoptCurrentThread(); }
  void TearDown() override { queue.open(); }
  TaskQueue& queue = TaskQueue::instance();
};

TEST_F(Tasks, RunOnTheSimulationThreadInOrder) {
  std::vector<int> order;
  EXPECT_TRUE(queue.run([&] { order.push_back(0); })) << "at once on the simulation thread itself";
  bool done = false;
  std::thread client([&] {
    queue.post([&] { order.push_back(1); });
    EXPECT_TRUE(queue.run([&] {
      EXPECT_TRUE(queue.isSimulationThread());
      order.push_back(2);
    }));
    EXPECT_EQ(order.back(), 2) << "run() waits until the work is done";
    EXPECT_TRUE(queue.run([&] { queue.post([&] { order.push_back(3); }); }));
    EXPECT_THROW(queue.run([] { throw std::runtime_error("no such register"); }), std::runtime_error);
    queue.post([&] { done = true; });
  });
  EXPECT_TRUE(queue.serveUntil([&] { return done; }));
  client.join();
  EXPECT_EQ(order, (std::vector{0, 1, 2, 3}));
}

TEST_F(Tasks, AreCancelledWhenTheSimulationEnds) {
  int runs = 0;
  std::thread client([&] { EXPECT_FALSE(queue.run([&] { ++runs; })); });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));  // either order must work
  queue.close();
  client.join();
  EXPECT_FALSE(queue.post([&] { ++runs; }));
  queue.serve();
  EXPECT_EQ(runs, 0);
}

TEST_F(Tasks, LetThreadsBeJoinedAtTheEnd) {
  int calls = 0, posts = 0;
  std::thread client([&] {
    while (queue.run([&] { ++calls; })) {
    }
    queue.post([&] { ++posts; });
  });
  queue.serveUntil([&] { return calls == 10; });
  queue.endCalls();
  client.join();
  queue.serve();
  EXPECT_EQ(calls, 10);
  EXPECT_EQ(posts, 1);
}

TEST_F(Tasks, AsyncSignalsCallOncePerRaiseWhileTheyExist) {
  int mine = 0, others = 0;
  AsyncSignal other([&] { ++others; });
  {
    AsyncSignal signal([&] { ++mine; });
    for (int i = 0; i < 3; ++i) std::thread([&] { signal.raise(); }).join();
    queue.serve();
    EXPECT_EQ(mine, 3);
    signal.raise();
    other.raise();
  }
  queue.serve();
  EXPECT_EQ(mine, 3);
  EXPECT_EQ(others, 1);
}

TEST_F(Tasks, WaitingEndsWithTheLimitOrAWake) {
  using namespace std::chrono_literals;
  EXPECT_FALSE(queue.serveUntil([] { return false; }, std::chrono::steady_clock::now() + 5ms));
  std::atomic<bool> ready = false;
  std::thread client([&] {
    ready = true;
    queue.wake();
  });
  EXPECT_TRUE(queue.serveUntil([&] { return ready.load(); }));
  client.join();
}

TEST_F(Tasks, NobodyWaitsOnceTheRunIsToEnd) {
  std::thread client([&] { queue.endWaits(); });
  EXPECT_FALSE(queue.serveUntil([] { return false; }));
  client.join();
  bool done = false;
  queue.post([&] { done = true; });
  EXPECT_TRUE(queue.serveUntil([&] { return done; })) << "work that has arrived is still served";
  const std::function<void()> flood = [&] { queue.post(flood); };
  flood();
  EXPECT_FALSE(queue.serveUntil([] { return false; }));
  queue.close();
}

TEST_F(Tasks, LoseNoCallBetweenManyThreads) {
  constexpr int clients = 4, calls = 2500;
  int count = 0;
  std::atomic<int> running = clients;
  std::vector<std::thread> threads;
  for (int i = 0; i < clients; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < calls; ++n) EXPECT_TRUE(queue.run([&] { ++count; }));
      --running;
      queue.wake();
    });
  }
  EXPECT_TRUE(queue.serveUntil([&] { return running == 0; }));
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(count, clients * calls);
}

}  // namespace
}  // namespace kt
