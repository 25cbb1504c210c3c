#include "runtime/run_limits.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <future>
#include <string>

#include "foundations/file_descriptor.h"
#include "foundations/test_folder.h"
#include "runtime/console.h"

namespace scx {
namespace {

using namespace std::chrono_literals;

struct RunLimitsTest : testing::Test {
  std::promise<std::string> exceeded;
  std::future<std::string> reason = exceeded.get_future();
  ConsoleControl console{[this](const char* limit) {
    exceeded.set_value(limit);
    return true;
  }};

  /// Never sleeps for long: under the thread sanitizer, only a busy thread gets its signals.
  std::string await() {
    while (reason.wait_for(1ms) != std::future_status::ready) {
    }
    return reason.get();
  }
};

TEST_F(RunLimitsTest, EndTheRunAfterAFractionOfASecond) {
  const auto start = std::chrono::steady_clock::now();
  const RunLimits limits(1000, 0.15);
  EXPECT_EQ(await(), "Run time has been exceeded.");
  const auto elapsed = std::chrono::steady_clock::now() - start;
  EXPECT_GE(elapsed, 150ms);
  EXPECT_LT(elapsed, 30s);
}

TEST_F(RunLimitsTest, CountCpuTimeAndNotIdleTime) {
  const RunLimits limits(0.1, -1);
  EXPECT_EQ(reason.wait_for(200ms), std::future_status::timeout);
  while (reason.wait_for(0s) != std::future_status::ready) {
  }
  EXPECT_EQ(reason.get(), "CPU time has been exceeded.");
}

TEST_F(RunLimitsTest, EndWithTheRun) {
  { const RunLimits limits(1000, 1000); }
  for (const auto timer : {ITIMER_PROF, ITIMER_REAL}) {
    itimerval left;
    ASSERT_EQ(getitimer(timer, &left), 0);
    EXPECT_EQ(left.it_value.tv_sec, 0);
  }
}

TEST_F(RunLimitsTest, KeepUnreadOutputFromBlockingTheEnd) {
  const kt::TestFolder folder;
  const std::string path = folder / "pipe";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  const kt::FileDescriptor pipe(open(path.c_str(), O_RDWR | O_CLOEXEC));
  RunLimits limits(-1, 0.02);
  limits.endRun();
  while (write(pipe.get(), "text", 4) > 0) {
  }
  EXPECT_EQ(errno, ENOSPC);
}

TEST(RunLimits, NeedNoConsole) {
  for (const bool isForCpuTime : {true, false}) {
    std::promise<std::string> exceeded;
    const RunLimits limits(isForCpuTime ? 0.1 : 1000, isForCpuTime ? 1000 : 0.1,
                           [&](const char* limit) { exceeded.set_value(limit); });
    auto reason = exceeded.get_future();
    while (reason.wait_for(0s) != std::future_status::ready) {
    }
    EXPECT_EQ(reason.get(), isForCpuTime ? "CPU time has been exceeded." : "Run time has been exceeded.");
  }
}

}  // namespace
}  // namespace scx
