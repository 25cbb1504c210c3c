// The user's console: Ctrl-C stops a run, and a window can stay open at the end.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <thread>

namespace scx {

/// Ends a run properly when a signal asks for it: Ctrl-C, Ctrl-\, SIGTERM, or the end of the terminal or of
/// the program that reads the output. The first signal calls `stop` on a separate thread. From then on,
/// output that nobody reads doesn't block the run. A second signal ends the process at once, and so does the
/// first if `stop` returns false because the run can't react yet. Only one such object can exist at a time.
class ConsoleControl {
 public:
  explicit ConsoleControl(std::function<bool()> stop);
  ~ConsoleControl();
  ConsoleControl(const ConsoleControl&) = delete;

  /// Suppresses the messages about stopping, but not warnings.
  void setQuiet() { quiet_ = true; }

  /// The process's exit code if the user has stopped the run: 0 for Ctrl-C, 1 for Ctrl-\, 2 for other
  /// signals.
  std::optional<int> exitCode() const;

 private:
  void watch();
  void say(const char* text) const;

  std::function<bool()> stop_;
  std::atomic<bool> quiet_ = false;
  std::atomic<int> exitCode_ = -1;
  std::thread watcher_;
};

/// Ends the process at once, with a warning about what is lost.
[[noreturn]] void abandonRun(const std::string& reason, int exitCode);

/// Returns false if output was lost, for example on a full disk, but not if the reader has closed the pipe.
bool hasPrintedAll();

/// Makes the process wait for a key before it ends, if it has a terminal.
void keepConsoleAtExit();

}  // namespace scx
