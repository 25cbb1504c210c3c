#include "runtime/run_limits.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <future>
#include <string>

#include "foundations/file_descriptor.h"
#include "foundations/test_folder.h"

namespace scx {
namespace {

using namespace std::chrono_literals;

struct RunLimitsTest : testing::Test {
  std::promise<std::string> exceeded;
  std::future<std::string> reason = exceeded.get_future();
  const std::function<void(const char*)> stop = [this](const char* limit) { exceeded.set_value(limit); };
};

TEST_F(RunLimitsTest, EndTheRunAfterAFractionOfASecond) {
  const auto start = std::chrono::steady_clock::now();
  const RunLimits limits({.cpuTimeLimit = 1000, .runTimeLimit = 0.15}, stop);
  EXPECT_EQ(reason.get(), "Run time has been exceeded.");
  const auto elapsed = std::chrono::steady_clock::now() - start;
  EXPECT_GE(elapsed, 150ms);
  EXPECT_LT(elapsed, 30s);
}

TEST_F(RunLimitsTest, CountCpuTimeAndNotIdleTime) {
  const RunLimits limits({.cpuTimeLimit = 0.1}, stop);
  EXPECT_EQ(reason.wait_for(300ms), std::future_status::timeout);
  while (reason.wait_for(0s) != std::future_status::ready) {
  }
  EXPECT_EQ(reason.get(), "CPU time has been exceeded.");
}

TEST_F(RunLimitsTest, LeaveTheTimeForSavingResultsUnlimitedButNotForUnreadOutput) {
  const kt::TestFolder folder;
  const std::string path = folder / "pipe";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  const kt::FileDescriptor pipe(open(path.c_str(), O_RDWR | O_CLOEXEC));
  RunLimits limits({.runTimeLimit = 0.02, .ownsProcess = true}, stop, 0.1s);
  limits.endRun();
  while (write(pipe.get(), "text", 4) > 0) {
  }
  EXPECT_EQ(errno, ENOSPC);
  EXPECT_EQ(reason.wait_for(0s), std::future_status::timeout);
}

TEST(RunLimitsDeathTest, EndAProcessThatHangs) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto hang = [] {
    const RunLimits limits(
        {.runTimeLimit = 0, .ownsProcess = true}, [](const char*) {}, 0.1s);
    for (;;) pause();
  };
  EXPECT_EXIT(hang(), testing::ExitedWithCode(1), "Run time has been exceeded. Everything .* is lost");
}

}  // namespace
}  // namespace scx
