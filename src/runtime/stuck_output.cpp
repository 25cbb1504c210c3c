#include "runtime/stuck_output.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "foundations/file_descriptor.h"
#include "foundations/stoppable_sleep.h"

namespace scx {
namespace {

/// The entries of a folder in /proc whose names are numbers: open files, or threads.
std::vector<int> numbersIn(const char* folder) {
  std::vector<int> numbers;
  std::error_code none;
  for (const auto& entry : std::filesystem::directory_iterator(folder, none))
    numbers.push_back(std::stoi(entry.path().filename()));
  return numbers;
}

/// Whether a file receives the run's own output. Pipes and sockets without a name belong to plug-ins that
/// talk to their own processes, which may take their time.
bool isRunsOutput(int file) {
  const auto nameOf = [](int file) {
    std::error_code none;
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), none);
  };
  const auto name = nameOf(file);
  return name.is_absolute() || name == nameOf(STDOUT_FILENO) || name == nameOf(STDERR_FILENO);
}

/// The open files that can't take any more of the run's output at the moment.
std::vector<int> findFullOutputs() {
  std::vector<int> full;
  for (const int file : numbersIn("/proc/self/fd")) {
    const int flags = fcntl(file, F_GETFL);
    // Non-blocking files don't hold up the run: the code that writes to them handles this.
    if (flags < 0 || flags & O_NONBLOCK || (flags & O_ACCMODE) == O_RDONLY || !isRunsOutput(file)) continue;
    pollfd output{file, POLLOUT, 0};
    int unread;  // other kinds of devices don't support this request
    if (poll(&output, 1, 0) == 0 && ioctl(file, FIONREAD, &unread) == 0) full.push_back(file);
  }
  return full;
}

/// Interrupts all blocked writes. Each continues with the rest, to the file that has the same number now.
void interruptWriters() {
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  action.sa_flags = SA_RESTART;
  sigaction(SIGURG, &action, nullptr);
  for (const int thread : numbersIn("/proc/self/task")) syscall(SYS_tgkill, getpid(), thread, SIGURG);
}

/// How much the process has written, if the kernel counts it. Long writes count when they end or are
/// interrupted.
std::string countWritten() {
  std::ifstream counts("/proc/self/io");
  std::string read, written;
  std::getline(std::getline(counts, read), written);
  return written;
}

}  // namespace

void releaseStuckWriters(std::stop_token stop, const std::string& reason) {
  const kt::FileDescriptor nowhere(open("/dev/full", O_WRONLY | O_CLOEXEC));
  std::string written;
  int idleChecks = 0;
  while (kt::sleepUnlessStopped(std::chrono::milliseconds(100), stop)) {
    const std::vector<int> files = findFullOutputs();
    if (!files.empty()) interruptWriters();
    const std::string before = std::exchange(written, countWritten());
    idleChecks = files.empty() || written != before ? 0 : idleChecks + 1;
    if (idleChecks < 30) continue;  // 3 s
    idleChecks = 0;
    for (const int file : files) dup2(nowhere.get(), file);
    interruptWriters();
    std::fprintf(stderr, "WARNING: %sNobody has read the output for 3 s. The rest of it is lost.\n",
                 reason.c_str());
  }
}

}  // namespace scx
