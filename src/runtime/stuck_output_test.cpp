#include "runtime/stuck_output.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "foundations/file_descriptor.h"

namespace scx {
namespace {

TEST(StuckOutput, ASlowTerminalGetsEverything) {
  int ends[2];
  ASSERT_EQ(openpty(&ends[0], &ends[1], nullptr, nullptr, nullptr), 0);
  const kt::FileDescriptor screen(ends[0]);
  const std::jthread watcher([](std::stop_token stop) { releaseStuckWriters(stop, ""); });
  const std::jthread reader([&] {
    char part[4096];
    while (read(screen.get(), part, sizeof part) > 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
  });
  const kt::FileDescriptor output(ends[1]);  // is closed first, which ends the reader
  const std::string text(100'000, 'x');
  for (size_t done = 0; done < text.size();) {
    const ssize_t count = write(output.get(), text.data() + done, text.size() - done);
    ASSERT_GT(count, 0) << "after " << done;
    done += count;
  }
}

}  // namespace
}  // namespace scx
