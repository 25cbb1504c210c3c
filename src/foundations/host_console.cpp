#include "foundations/host_console.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <stop_token>
#include <thread>

#include "foundations/file_descriptor.h"
#include "foundations/tasks.h"

namespace kt {
namespace {

/// The end of input counts as input.
bool hasInput() {
  pollfd input{STDIN_FILENO, POLLIN, 0};
  int found;
  while ((found = poll(&input, 1, 0)) < 0 && errno == EINTR) {
  }
  return found != 0;
}

/// Another thread watches the input, so that this one can serve the task queue meanwhile.
void waitForInput() {
  TaskQueue& tasks = TaskQueue::instance();
  const FileDescriptor end(eventfd(0, EFD_CLOEXEC));
  std::atomic<bool> hasArrived = false;
  const std::jthread watcher([&](std::stop_token isOver) {
    const std::stop_callback wake(isOver, [&] { eventfd_write(end.get(), 1); });
    pollfd watched[] = {{STDIN_FILENO, POLLIN, 0}, {end.get(), POLLIN, 0}};
    while (poll(watched, 2, -1) < 0 && errno == EINTR) {
    }
    hasArrived = true;
    tasks.wake();
  });
  tasks.serveUntil([&] { return hasArrived || !tasks.isInputWanted(); });
}

}  // namespace

void writeToHostConsole(std::string_view bytes) {
  std::fwrite(bytes.data(), 1, bytes.size(), stdout);
  std::fflush(stdout);
}

std::optional<size_t> readFromHostConsole(std::span<char> buffer) {
  if (!hasInput()) waitForInput();
  while (TaskQueue::instance().isAnswerWanted() && hasInput()) {
    const ssize_t count = ::read(STDIN_FILENO, buffer.data(), buffer.size());
    if (count >= 0) return static_cast<size_t>(count);
    if (!isTemporary(errno)) return 0;
  }
  return {};
}

}  // namespace kt
