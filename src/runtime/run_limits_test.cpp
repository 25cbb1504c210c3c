#include "runtime/run_limits.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>

namespace scx {
namespace {

using namespace std::chrono_literals;

TEST(RunLimits, EndsTheRunAfterAFractionOfASecond) {
  const auto start = std::chrono::steady_clock::now();
  std::promise<std::string> exceeded;
  RunLimits limits(-1, 0.15, [&](const char* reason) { exceeded.set_value(reason); });
  EXPECT_EQ(exceeded.get_future().get(), "Run time has been exceeded.");
  const auto elapsed = std::chrono::steady_clock::now() - start;
  EXPECT_GE(elapsed, 150ms);
  EXPECT_LT(elapsed, 30s);
}

TEST(RunLimits, CountsCpuTimeAndNotIdleTime) {
  std::promise<std::string> exceeded;
  auto reason = exceeded.get_future();
  RunLimits limits(0.1, -1, [&](const char* reason) { exceeded.set_value(reason); });
  EXPECT_EQ(reason.wait_for(200ms), std::future_status::timeout);
  while (reason.wait_for(0s) != std::future_status::ready) {
  }
  EXPECT_EQ(reason.get(), "CPU time has been exceeded.");
}

TEST(RunLimits, EndsItsWatchAtOnceWithTheRun) {
  const auto start = std::chrono::steady_clock::now();
  {
    RunLimits limits(1000, 1000, [](const char* reason) { ADD_FAILURE() << reason; });
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

}  // namespace
}  // namespace scx
