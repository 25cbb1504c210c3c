// The user's console: Ctrl-C stops a run, and a window can stay open at the end.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <thread>

namespace scx {

/// Ends a run in order when a signal asks for it. While it lives, the first Ctrl-C (or Ctrl-\, a request to
/// terminate, the end of the terminal or of whoever reads what is printed, or a limit of run_limits.h) calls
/// `stop` on a thread of its own, and from then on the run waits for nobody who reads nothing. Whoever asks
/// once more ends the process at once; so does the first where `stop` answers that nobody would hear of it.
/// There is one at a time.
class ConsoleControl {
 public:
  /// `stop` gets the limit that was exceeded, or null when somebody has asked.
  explicit ConsoleControl(std::function<bool(const char* limit)> stop);
  ~ConsoleControl();
  ConsoleControl(const ConsoleControl&) = delete;

  /// From now on it stops without a word.
  void setQuiet() { quiet_ = true; }

  /// What the process shall end with when the user stopped the run: 0 for Ctrl-C, 1 for Ctrl-\, 2 for others.
  std::optional<int> exitCode() const;

 private:
  void watch();
  void say(const char* text) const;

  std::function<bool(const char*)> stop_;
  std::atomic<bool> quiet_ = false;
  std::atomic<int> exitCode_ = -1;
  std::thread watcher_;
};

/// False when the output is lost, as on a full disk. A reader who has gone wanted no more of it.
bool hasPrintedAll();

/// Before the process ends, waits for a key, if there is a terminal to press it on.
void keepConsoleAtExit();

}  // namespace scx
