// Shows the messages of the engine and the scheduler, as SystemC reports.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <memory>
#include <mutex>

namespace sc_core {
class sc_report;
}

namespace scx {

/// The title of messages about deprecated features. Users can silence them.
inline constexpr const char* kDeprecated = "/ZURN/Lumetra/deprecated";

/// The title of a message, and the source line that reports it.
struct ReportTitle {
  ReportTitle(const char* text, const char* file = __builtin_FILE(), int line = __builtin_LINE())
      : text(text), file(file), line(line) {}
  const char* text;
  const char* file;
  int line;
};

/// Formats messages as printf does and passes them to SystemC. Any thread may call it. QN_SCX_VERBOSITY_LEVEL
/// sets how much is shown. With QN_SCX_ENABLE_ASYNC_REPORT, a separate thread shows the messages, so that a
/// slow console doesn't delay the simulation. After an error, the program's exit code isn't 0.
class scx_report_handler {
  friend class Trace;

 public:
  static constexpr int kAnnouncement = 200;  // shown unless the user asked for less
  static constexpr int kTrace = 500;         // the lines of Trace, see below

  scx_report_handler();
  ~scx_report_handler();
  scx_report_handler(const scx_report_handler&) = delete;

  void set_verbosity(int level);
  int verbosity() const;
  /// Whether only warnings and errors are shown. A log file still gets all messages.
  void setQuiet(bool isQuiet = true) { isQuiet_ = isQuiet; }

  [[gnu::format(printf, 3, 4)]] void info(ReportTitle title, const char* format, ...);
  /// Shown when the verbosity is at least `level`.
  [[gnu::format(printf, 4, 5)]] void info_at(int level, ReportTitle title, const char* format, ...);
  [[gnu::format(printf, 3, 4)]] void warning(ReportTitle title, const char* format, ...);
  [[gnu::format(printf, 3, 4)]] void error(ReportTitle title, const char* format, ...);
  [[gnu::format(printf, 3, 4)]] void fatal(ReportTitle title, const char* format, ...);

  /// How many functions of components have thrown. The simulation continues with the others, so this is only
  /// a warning, but the run has failed.
  std::atomic<uint64_t> componentFailures = 0;

  /// Returns false if a message is missing from the log file because it couldn't be written.
  bool hasWholeLog() const;

 private:
  class Display;
  static void take(const sc_core::sc_report& report, const unsigned& actions);
  void report(int severity, const ReportTitle& title, const char* format, va_list arguments);

  std::atomic<bool> isQuiet_ = false;
  std::mutex mutex_;  // SystemC's counters aren't thread-safe
  std::unique_ptr<Display> display_;
};

/// Traces what the program does, if QN_SCX_VERBOSITY_LEVEL is at least 500. Otherwise, a call costs little.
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

constexpr const char* boolText(bool value) { return value ? "true" : "false"; }

/// The report handler of the process. It exists as long as the simulation controller. If there is none,
/// prints a message and ends the program.
scx_report_handler& getReportHandler();

}  // namespace scx
