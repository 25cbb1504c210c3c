#include "runtime/stuck_output.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

#include "framework/file_descriptor.h"
#include "framework/stoppable_sleep.h"

namespace scx {
namespace {

/// The files in a folder of the kernel's that are named by numbers: open files, or threads.
std::vector<int> numbersIn(const char* folder) {
  std::vector<int> numbers;
  std::error_code none;
  for (const auto& entry : std::filesystem::directory_iterator(folder, none))
    numbers.push_back(std::stoi(entry.path().filename()));
  return numbers;
}

/// Whether writers wait there, and nobody has read anything for a second. What doesn't hold up its writers
/// has somebody who looks after it.
bool isStuck(int file) {
  const int flags = fcntl(file, F_GETFL);
  if (flags < 0 || flags & O_NONBLOCK || (flags & O_ACCMODE) == O_RDONLY) return false;
  pollfd output{file, POLLOUT, 0};
  int before, after;
  return ioctl(file, FIONREAD, &before) == 0 && poll(&output, 1, 1000) == 0 &&
         ioctl(file, FIONREAD, &after) == 0 && before == after;
}

}  // namespace

void releaseStuckWriters(std::stop_token stop, const std::string& reason) {
  const kt::FileDescriptor full(open("/dev/full", O_WRONLY | O_CLOEXEC));
  while (kt::sleepUnlessStopped(std::chrono::milliseconds(100), stop)) {
    std::vector<int> files = numbersIn("/proc/self/fd");
    std::erase_if(files, [](int file) { return !isStuck(file); });
    if (files.empty()) continue;
    for (const int file : files) dup2(full.get(), file);
    // Interrupted, they write again: to what is there now.
    std::signal(SIGURG, [](int) {});
    for (const int thread : numbersIn("/proc/self/task")) syscall(SYS_tgkill, getpid(), thread, SIGURG);
    std::fprintf(stderr, "WARNING: %sNobody has read the output for a second. The rest of it is lost.\n",
                 reason.c_str());
  }
}

}  // namespace scx
