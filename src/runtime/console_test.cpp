#include "runtime/console.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <thread>

namespace scx {
namespace {

TEST(ConsoleControl, CallsStopOnce) {
  std::atomic<int> stops = 0;
  ConsoleControl console([&] {
    ++stops;
    stops.notify_all();
    return true;
  });
  console.setQuiet();
  EXPECT_FALSE(console.exitCode());
  std::raise(SIGQUIT);
  stops.wait(0);
  std::raise(SIGHUP);  // a closed terminal isn't a second request, which would end this process
  EXPECT_EQ(stops, 1);
  EXPECT_EQ(console.exitCode(), 1);
}

TEST(ConsoleControl, StopsWithItsTerminalUnlessToldOtherwise) {
  const auto stopsAtHangup = [](void (*before)(int)) {
    std::signal(SIGHUP, before);
    std::atomic<bool> stopped = false;
    {
      ConsoleControl console([&] { return stopped = true; });
      console.setQuiet();
      std::raise(SIGHUP);
    }
    return stopped.load();
  };
  EXPECT_TRUE(stopsAtHangup(SIG_DFL));
  EXPECT_FALSE(stopsAtHangup(SIG_IGN));
}

// In both of these tests, a second request would end this process with exit code 1.
TEST(ConsoleControl, CountsASignalFromTheKeyboardAndItsCopyFromAProcessAsOne) {
  {
    ConsoleControl console([] { return true; });
    console.setQuiet();
    std::raise(SIGQUIT);  // counts like one from the terminal
    kill(getpid(), SIGQUIT);
  }
  kill(getpid(), SIGQUIT);  // the run is over by now
}
TEST(ConsoleControl, CountsASignalThatAProcessSendsTwiceAsOne) {
  ConsoleControl console([] { return true; });
  console.setQuiet();
  for (int i = 0; i < 2; ++i) kill(getpid(), SIGQUIT);
}

TEST(ConsoleControl, LetsTheProcessEndByItselfAfterTheRun) {
  {
    ConsoleControl console([] { return true; });
  }
  std::raise(SIGTERM);
}

TEST(ConsoleControl, ASignalEndsAProcessThatWaitsForAKey) {
  int user;
  const pid_t process = forkpty(&user, nullptr, nullptr, nullptr);
  if (process == 0) {
    {
      ConsoleControl console([] { return true; });
    }
    keepConsoleAtExit();
    std::exit(0);
  }
  for (char character = 0; character != '.';) ASSERT_EQ(read(user, &character, 1), 1);
  kill(process, SIGTERM);
  close(user);
  int status = 0;
  waitpid(process, &status, 0);
  EXPECT_TRUE(WIFSIGNALED(status));
}

// The simulation hangs, and never ends by itself.
TEST(ConsoleControlDeathTest, SecondSignalEndsTheProcess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto hang = [](int signal) {
    dup2(STDERR_FILENO, STDOUT_FILENO);
    ConsoleControl console([] { return true; });
    std::printf("last words");
    std::raise(SIGINT);
    std::raise(signal);
    for (;;) pause();
  };
  EXPECT_EXIT(
      hang(SIGINT), testing::ExitedWithCode(0),
      "last words\nStopping simulation...\n\n\nSimulation received Ctrl-C\nTerminating simulation...\n\n");
  EXPECT_EXIT(hang(SIGTERM), testing::ExitedWithCode(2), "Stopping simulation...\n\n\nTerminating");
}

// While the platform is being built, the run can't react to a request.
TEST(ConsoleControlDeathTest, FirstSignalEndsAProcessThatCannotReact) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto build = [] {
    ConsoleControl console([] { return false; });
    std::raise(SIGTERM);
    for (;;) pause();
  };
  EXPECT_EXIT(build(), testing::ExitedWithCode(2), "is lost");
}

TEST(ConsoleControlDeathTest, StopsWithItsReaderEvenIfSigpipeWasIgnoredAndBlocked) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto print = [] {
    std::signal(SIGPIPE, SIG_IGN);
    sigset_t blocked;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &blocked, nullptr);
    int ends[2];
    if (pipe(ends)) return;
    close(ends[0]);
    dup2(ends[1], STDOUT_FILENO);
    const ConsoleControl console([]() -> bool { std::_Exit(7); });
    std::puts("Is anybody there?");
  };
  EXPECT_EXIT(print(), testing::ExitedWithCode(7), "");
}

// This happens to a command that ssh has started without a terminal. The command may print nothing.
TEST(ConsoleControlDeathTest, StopsWhenTheOtherEndsOfItsStreamsClose) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    std::signal(SIGHUP, SIG_DFL);  // `nohup` may have started the tests
    int input[2], output[2];
    if (pipe(input) || pipe(output)) return;
    dup2(input[0], STDIN_FILENO);
    for (const int stream : {STDOUT_FILENO, STDERR_FILENO}) dup2(output[1], stream);
    const ConsoleControl console([]() -> bool { std::_Exit(7); });
    for (const int end : {input[1], output[0]}) close(end);
    for (;;) pause();
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(7), "");
}

TEST(ConsoleControlDeathTest, DoesNotWaitForeverForItsReader) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto print = [] {
    int ends[2];
    if (pipe(ends)) return;
    dup2(ends[1], STDOUT_FILENO);
    {
      ConsoleControl console([] { return true; });
      console.setQuiet();
      std::thread([] { std::raise(SIGTERM); }).detach();
      while (std::puts("Is anybody there?") >= 0) {
      }
    }
    std::exit(hasPrintedAll() ? 0 : 7);
  };
  EXPECT_EXIT(print(), testing::ExitedWithCode(7), "Nobody has read the output for 3 s");
}

}  // namespace
}  // namespace scx
