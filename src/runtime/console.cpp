#include "runtime/console.h"

#include <poll.h>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <system_error>
#include <utility>

#include "foundations/stoppable_sleep.h"
#include "runtime/stuck_output.h"

namespace scx {
namespace {

constexpr char kEnd = 0;  // not a signal: ends the watching thread

// A signal handler may do very little. This one sends the signal through a pipe to the watching thread.
int eventPipe[2];  // closed after the run
std::atomic<int> requests;

/// Whether the program that reads the output has gone, as `head` does when it has enough.
bool isOutputClosed() {
  pollfd output{STDOUT_FILENO, 0, 0};
  return poll(&output, 1, 0) > 0;
}

int exitCodeOf(int signal) { return signal == SIGINT ? 0 : signal == SIGQUIT ? 1 : 2; }

/// Whether a signal only repeats an earlier request. One request can cause several signals.
bool isRepeated(int signal, const siginfo_t& info) {
  // A closed terminal or pipe causes signals again and again. They never count as a second request.
  if ((signal == SIGHUP || signal == SIGPIPE) && requests > 0) return true;
  // `timeout` sends its signal to the program, and then to the whole process group. It also passes on a
  // Ctrl-C that the program has already received from the terminal.
  static std::atomic<std::chrono::steady_clock::time_point> latest;
  const auto now = std::chrono::steady_clock::now(), earlier = latest.exchange(now);
  const bool isSentByProcess = info.si_code == SI_USER;
  return isSentByProcess && now - earlier < std::chrono::milliseconds(200);
}

void takeSignal(int signal, siginfo_t* info, void*) {
  const int former = errno;
  const bool isRequest = signal != SIGPIPE || isOutputClosed();
  if (isRequest && !isRepeated(signal, *info)) {
    const char event = static_cast<char>(signal);
    // After the run, this fails: the process is about to end by itself, with the run's exit code.
    [[maybe_unused]] const ssize_t written = write(eventPipe[1], &event, 1);
    if (++requests > 2) {  // it hangs while it is ending
      std::signal(signal, SIG_DFL);
      std::raise(signal);
    }
  }
  errno = former;
}

bool isPipe(int file) {
  struct stat status;
  return fstat(file, &status) == 0 && S_ISFIFO(status.st_mode);
}

/// Waits for the first signal. A program that was started over ssh without a terminal gets none, not even for
/// Ctrl-C: only the other ends of its three standard streams close. This then counts as SIGPIPE.
void awaitSignal() {
  pollfd files[] = {
      {eventPipe[0], POLLIN, 0}, {STDIN_FILENO, 0, 0}, {STDOUT_FILENO, 0, 0}, {STDERR_FILENO, 0, 0}};
  struct sigaction hangup;
  sigaction(SIGHUP, nullptr, &hangup);
  if (hangup.sa_handler == SIG_IGN || !std::ranges::all_of(files, isPipe, &pollfd::fd)) return;
  for (int others = 3; others > 0;) {
    if (poll(files, std::size(files), -1) < 0) continue;
    if (files[0].revents) return;
    for (pollfd& file : files) {
      if (!file.revents) continue;
      file.fd = -1;
      --others;
    }
  }
  std::raise(SIGPIPE);
}

char receiveSignal() {
  char event = kEnd;
  while (read(eventPipe[0], &event, 1) < 0 && errno == EINTR) {
  }
  return event;
}

}  // namespace

ConsoleControl::ConsoleControl(std::function<bool()> stop) : stop_(std::move(stop)) {
  if (pipe(eventPipe)) throw std::system_error(errno, std::generic_category(), "no pipe for Ctrl-C");
  requests = 0;
  struct sigaction action = {};
  action.sa_sigaction = &takeSignal;
  action.sa_flags = SA_RESTART | SA_SIGINFO;
  // The program can inherit some of these signals ignored or blocked by accident: CI services do this with
  // SIGPIPE. An ignored SIGHUP is intended: it comes from `nohup`.
  sigset_t heard;
  sigemptyset(&heard);
  for (const int signal : {SIGINT, SIGQUIT, SIGTERM, SIGHUP, SIGPIPE}) {
    struct sigaction former;
    sigaction(signal, nullptr, &former);
    if (signal == SIGHUP && former.sa_handler == SIG_IGN) continue;
    sigaction(signal, &action, nullptr);
    sigaddset(&heard, signal);
  }
  pthread_sigmask(SIG_UNBLOCK, &heard, nullptr);
  watcher_ = std::thread([this] { watch(); });
}

ConsoleControl::~ConsoleControl() {
  std::fflush(stdout);  // now, while the watching thread can still unblock it
  const int in = std::exchange(eventPipe[1], -1);
  if (write(in, &kEnd, 1) == 1) watcher_.join();
  close(in);
  close(eventPipe[0]);
}

std::optional<int> ConsoleControl::exitCode() const {
  const int code = exitCode_;
  return code < 0 ? std::nullopt : std::optional(code);
}

void ConsoleControl::watch() {
  awaitSignal();
  int signal = receiveSignal();
  if (signal == kEnd) return;
  const auto outputWatcher =
      kt::startOptionalThread([](std::stop_token stop) { releaseStuckWriters(stop, ""); });
  exitCode_ = exitCodeOf(signal);
  say("\nStopping simulation...\n\n");
  if (stop_() || signal == SIGPIPE) {  // a reader that has gone is no reason to hurry
    signal = receiveSignal();
    if (signal == kEnd) return;
    say(signal == SIGINT    ? "\nSimulation received Ctrl-C"
        : signal == SIGQUIT ? "\nSimulation received Ctrl-Break"
                            : "");
    say("\nTerminating simulation...\n\n");
  }
  abandonRun("", exitCodeOf(signal));
}

void ConsoleControl::say(const char* text) const {
  if (!quiet_) std::fputs(text, stdout);
  std::fflush(stdout);
}

void abandonRun(const std::string& reason, int exitCode) {
  std::fflush(stdout);
  std::fprintf(
      stderr,
      "WARNING: %sEverything that hasn't been written yet is lost: the ends of files, memory dumps, a checkpoint.\n",
      reason.c_str());
  _exit(exitCode);
}

bool hasPrintedAll() { return (std::fflush(stdout) == 0 && !std::ferror(stdout)) || isOutputClosed(); }

void keepConsoleAtExit() {
  const auto waitForKey = [] {
    if (requests > 0) return;  // the user has stopped the run
    termios former;
    if (!isatty(STDOUT_FILENO) || tcgetattr(STDIN_FILENO, &former)) return;
    std::signal(SIGTERM, SIG_DFL);  // since the run is over, only this ends the wait
    std::fputs("Press any key to continue . . .", stdout);
    std::fflush(stdout);
    termios single = former;
    // Ctrl-C counts as a key: as a signal, it would end the program before the terminal is restored.
    single.c_lflag &= ~(ICANON | ECHO | ISIG);
    tcsetattr(STDIN_FILENO, TCSANOW, &single);
    std::getchar();
    tcsetattr(STDIN_FILENO, TCSANOW, &former);
  };
  [[maybe_unused]] static const int registered = std::atexit(waitForKey);
}

}  // namespace scx
