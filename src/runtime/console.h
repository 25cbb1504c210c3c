// The user's console: Ctrl-C stops a run, and a window can stay open at the end.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <thread>

namespace scx {

/// While it lives, the first Ctrl-C (or Ctrl-\, a request to terminate, or the end of the terminal) calls
/// `stop` on a thread of its own, and a second one ends the process at once; so does the first where `stop`
/// answers that nobody would hear of it. There is one at a time.
class ConsoleControl {
 public:
  explicit ConsoleControl(std::function<bool()> stop);
  ~ConsoleControl();
  ConsoleControl(const ConsoleControl&) = delete;

  /// From now on it stops without a word.
  void setQuiet() { quiet_ = true; }

  /// What the process shall end with when the user stopped the run: 0 for Ctrl-C, 1 for Ctrl-\, 2 for others.
  std::optional<int> exitCode() const;

 private:
  void watch();
  void say(const char* text) const;

  std::function<bool()> stop_;
  std::atomic<bool> quiet_ = false;
  std::atomic<int> firstEvent_ = -1;
  std::thread watcher_;
};

/// Before the process ends, waits for a key, if there is a terminal to press it on.
void keepConsoleAtExit();

}  // namespace scx
