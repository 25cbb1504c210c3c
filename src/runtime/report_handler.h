// Where the messages of the engine and of the SystemC side go: SystemC's own reports.
#pragma once

#include <atomic>
#include <cstdarg>
#include <memory>
#include <mutex>

namespace sc_core {
class sc_report;
}

namespace scx {

/// The title of messages about features that will go away. Users can silence them.
inline constexpr const char* kDeprecated = "/ZURN/Lumetra/deprecated";

/// The title of a message, and the place in the program that it comes from.
struct ReportTitle {
  ReportTitle(const char* text, const char* file = __builtin_FILE(), int line = __builtin_LINE())
      : text(text), file(file), line(line) {}
  const char* text;
  const char* file;
  int line;
};

/// Formats messages as printf does and hands them to SystemC, from any thread. QN_SCX_VERBOSITY_LEVEL sets
/// how much is shown; with QN_SCX_ENABLE_ASYNC_REPORT a thread of its own shows it, so that a slow console
/// doesn't hold up the simulation. An error counts towards the exit code of the program.
class scx_report_handler {
  friend class Trace;

 public:
  static constexpr int kAnnouncement = 200;  // shown unless the user asked for less
  static constexpr int kTrace = 500;         // the program's own steps

  scx_report_handler();
  ~scx_report_handler();
  scx_report_handler(const scx_report_handler&) = delete;

  void set_verbosity(int level);
  int verbosity() const;
  /// Then only warnings and errors are shown. A log file gets the others all the same.
  void setQuiet(bool isQuiet = true) { isQuiet_ = isQuiet; }

  [[gnu::format(printf, 3, 4)]] void info(ReportTitle title, const char* format, ...);
  /// Shown when the verbosity is at least `level`.
  [[gnu::format(printf, 4, 5)]] void info_at(int level, ReportTitle title, const char* format, ...);
  [[gnu::format(printf, 3, 4)]] void warning(ReportTitle title, const char* format, ...);
  [[gnu::format(printf, 3, 4)]] void error(ReportTitle title, const char* format, ...);
  [[gnu::format(printf, 3, 4)]] void fatal(ReportTitle title, const char* format, ...);

  /// False when the log file couldn't take all that was reported so far.
  bool hasWholeLog() const;

 private:
  class Display;
  static void take(const sc_core::sc_report& report, const unsigned& actions);
  void report(int severity, const ReportTitle& title, const char* format, va_list arguments);

  std::atomic<bool> isQuiet_ = false;
  std::mutex mutex_;  // SystemC's counters know nothing of threads
  std::unique_ptr<Display> display_;
};

/// The program's own steps, shown with QN_SCX_VERBOSITY_LEVEL=500. A line that is off costs one test.
///
///   constexpr Trace trace("SimulationEngine");
///   trace("loadPlugin('%s')", name);
class Trace {
 public:
  constexpr explicit Trace(const char* title) : title_(title) {}
  [[gnu::format(printf, 2, 3)]] void operator()(const char* format, ...) const;

 private:
  const char* const title_;
};

/// A truth value as trace lines show it.
constexpr const char* answer(bool value) { return value ? "true" : "false"; }

/// The process's report handler, which lives as long as the simulation controller. Ends the program with a
/// message when there is none.
scx_report_handler& getReportHandler();

}  // namespace scx
