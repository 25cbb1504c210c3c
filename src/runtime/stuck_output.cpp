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
#include <map>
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

/// Whether the run's own output goes there. Pipes and sockets without a name are plug-ins' ways to processes
/// of their own, which may take their time.
bool isRunsOutput(int file) {
  const auto nameOf = [](int file) {
    std::error_code none;
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), none);
  };
  const auto name = nameOf(file);
  return name.is_absolute() || name == nameOf(STDOUT_FILENO) || name == nameOf(STDERR_FILENO);
}

/// The files on which writers wait, and from which nobody has read anything for 3 s.
std::vector<int> findStuckOutputs(std::stop_token stop) {
  std::vector<pollfd> outputs;
  std::map<int, int> unread;
  for (const int file : numbersIn("/proc/self/fd")) {
    const int flags = fcntl(file, F_GETFL);
    // What doesn't hold up its writers has somebody who looks after it.
    if (flags < 0 || flags & O_NONBLOCK || (flags & O_ACCMODE) == O_RDONLY || !isRunsOutput(file)) continue;
    if (ioctl(file, FIONREAD, &unread[file]) == 0) outputs.push_back({file, POLLOUT, 0});
  }
  // Many short looks: a long write fills up at once what has been read, and hides it from most of them.
  for (int looks = 0; looks < 30 && !outputs.empty() && !stop.stop_requested();) {
    if (poll(outputs.data(), outputs.size(), 100) == 0) ++looks;
    std::erase_if(outputs, [&](const pollfd& output) {
      int left;
      return output.revents || ioctl(output.fd, FIONREAD, &left) || left != unread[output.fd];
    });
  }
  std::vector<int> stuck;
  for (const pollfd& output : outputs) stuck.push_back(output.fd);
  return stuck;
}

}  // namespace

void releaseStuckWriters(std::stop_token stop, const std::string& reason) {
  const kt::FileDescriptor full(open("/dev/full", O_WRONLY | O_CLOEXEC));
  while (kt::sleepUnlessStopped(std::chrono::milliseconds(100), stop)) {
    const std::vector<int> files = findStuckOutputs(stop);
    if (files.empty() || stop.stop_requested()) continue;
    for (const int file : files) dup2(full.get(), file);
    // Interrupted, they write again: to what is there now.
    struct sigaction goOn = {};
    goOn.sa_handler = [](int) {};
    goOn.sa_flags = SA_RESTART;
    sigaction(SIGURG, &goOn, nullptr);
    for (const int thread : numbersIn("/proc/self/task")) syscall(SYS_tgkill, getpid(), thread, SIGURG);
    std::fprintf(stderr, "WARNING: %sNobody has read the output for 3 s. The rest of it is lost.\n",
                 reason.c_str());
  }
}

}  // namespace scx
