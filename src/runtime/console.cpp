#include "runtime/console.h"

#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <system_error>

namespace scx {
namespace {

constexpr int kSignals[] = {SIGINT, SIGQUIT, SIGTERM, SIGHUP};
constexpr char kEnd = -1;  // ends the watching thread

// A signal handler may do next to nothing: it sends the event through a pipe to the watching thread.
int eventPipe[2];
std::atomic<int> eventCount;

void handleSignals(void (*handler)(int, siginfo_t*, void*)) {
  struct sigaction action = {};
  action.sa_sigaction = handler;
  action.sa_flags = SA_RESTART | SA_SIGINFO;
  for (const int signal : kSignals) {
    struct sigaction former;
    sigaction(signal, nullptr, &former);
    if (signal == SIGHUP && former.sa_handler == SIG_IGN) continue;  // it shall outlive its terminal
    sigaction(signal, &action, nullptr);
  }
}

/// `timeout` sends its signal to the program, and then to the whole group. It does the same for Ctrl-C, which
/// has reached the program by then. All of that is one request.
bool isEcho(const siginfo_t& info) {
  using Clock = std::chrono::steady_clock;
  static std::atomic<Clock::time_point> latest;
  const auto now = Clock::now();
  if (info.si_code != SI_USER) {  // no process has sent it
    latest = now;
    return false;
  }
  auto earlier = latest.load();
  // Two may come on different threads at the same time.
  return now - earlier < std::chrono::milliseconds(200) || !latest.compare_exchange_strong(earlier, now);
}

void endProcess(int signal, siginfo_t* info, void*) {
  if (isEcho(*info)) return;
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

void sendEvent(int signal, siginfo_t* info, void*) {
  if (isEcho(*info)) return;
  const int former = errno;
  const char event = signal == SIGINT ? 0 : signal == SIGQUIT ? 1 : 2;
  if (signal == SIGHUP) std::signal(SIGHUP, SIG_IGN);  // a closed terminal says so more than once
  if (++eventCount == 2) handleSignals(&endProcess);   // a third one ends a process that hangs in its end
  if (write(eventPipe[1], &event, 1) < 0) _exit(event);
  errno = former;
}

char receiveEvent() {
  char event = kEnd;
  while (read(eventPipe[0], &event, 1) < 0 && errno == EINTR) {
  }
  return event;
}

/// False when the reader of a full pipe doesn't go on within a second.
bool canPrint() {
  pollfd output{STDOUT_FILENO, POLLOUT, 0};
  return poll(&output, 1, 1000) != 0;
}

}  // namespace

ConsoleControl::ConsoleControl(std::function<bool()> stop) : stop_(std::move(stop)) {
  if (pipe(eventPipe)) throw std::system_error(errno, std::generic_category(), "no pipe for Ctrl-C");
  eventCount = 0;
  watcher_ = std::thread([this] { watch(); });
  handleSignals(&sendEvent);
}

ConsoleControl::~ConsoleControl() {
  handleSignals(&endProcess);
  if (write(eventPipe[1], &kEnd, 1) == 1) watcher_.join();
  for (const int end : eventPipe) close(end);
}

std::optional<int> ConsoleControl::exitCode() const {
  const int event = firstEvent_;
  return event < 0 ? std::nullopt : std::optional(event);
}

void ConsoleControl::watch() {
  const char first = receiveEvent();
  if (first == kEnd) return;
  firstEvent_ = first;
  // While nobody takes what it prints, the program stands still and can't come to its end either.
  if (!canPrint()) _exit(first);
  say("\nStopping simulation...\n\n");
  if (!stop_()) _exit(first);

  const char second = receiveEvent();
  if (second == kEnd) return;
  if (!canPrint()) _exit(second);
  if (second == 0) say("\nSimulation received Ctrl-C");
  if (second == 1) say("\nSimulation received Ctrl-Break");
  say("\nTerminating simulation...\n\n");
  _exit(second);
}

// The thread that holds the stream may be the one that hangs.
void ConsoleControl::say(const char* text) const {
  const bool free = ftrylockfile(stdout) == 0;
  if (free) std::fflush(stdout);
  [[maybe_unused]] const auto written = quiet_ ? 0 : write(STDOUT_FILENO, text, std::strlen(text));
  if (free) funlockfile(stdout);
}

void keepConsoleAtExit() {
  const auto waitForKey = [] {
    if (eventCount > 0) return;  // the user has already told it to end
    termios former;
    if (!isatty(STDOUT_FILENO) || tcgetattr(STDIN_FILENO, &former)) return;
    std::fputs("Press any key to continue . . .", stdout);
    std::fflush(stdout);
    termios single = former;
    single.c_lflag &= ~(ICANON | ECHO);
    tcsetattr(STDIN_FILENO, TCSANOW, &single);
    std::getchar();
    tcsetattr(STDIN_FILENO, TCSANOW, &former);
  };
  [[maybe_unused]] static const int registered = std::atexit(waitForKey);
}

}  // namespace scx
