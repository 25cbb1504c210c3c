#include "runtime/report_handler.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <iostream>
#include <string>
#include <string_view>
#include <systemc>
#include <thread>

#include "foundations/text.h"

namespace scx {
namespace {

scx_report_handler* current = nullptr;

/// The path of a source file inside the repository. It starts at the last "src/", because the repository
/// itself can be in a folder "src".
const char* withoutDirectories(const char* file) {
  const size_t source = std::string_view(file).rfind("src/");
  return source == std::string_view::npos ? file : file + source;
}

}  // namespace

/// Shows and logs reports. With a bound of 0, this happens at once. Otherwise, a separate thread does it, and
/// callers only wait while that many reports are queued.
class scx_report_handler::Display {
 public:
  explicit Display(size_t bound) : bound_(bound) {
    if (bound > 0) thread_ = std::thread([this] { work(); });
  }
  ~Display() {
    if (!thread_.joinable()) return;
    {
      std::lock_guard lock(mutex_);
      ended_ = true;
    }
    changed_.notify_all();
    thread_.join();
  }

  /// Shows and logs the report if the actions say so, and returns the other actions.
  sc_core::sc_actions take(const sc_core::sc_report& report, sc_core::sc_actions actions) {
    constexpr sc_core::sc_actions shown = sc_core::SC_DISPLAY | sc_core::SC_LOG;
    if (actions & shown) {
      Entry entry{sc_core::sc_report_compose_message(report), report.get_time().to_string(), actions & shown,
                  report.get_severity() >= sc_core::SC_ERROR};
      bound_ > 0 ? push(std::move(entry)) : show(entry);
    }
    if (actions & sc_core::SC_ABORT) flush();
    return actions & ~shown;
  }

  bool hasWholeLog() {
    flush();
    return log_.good();
  }

 private:
  struct Entry {
    std::string text;
    std::string time;
    sc_core::sc_actions actions;
    bool isError;
  };

  void push(Entry entry) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return entries_.size() < bound_; });
    entries_.push_back(std::move(entry));
    changed_.notify_all();
  }

  void flush() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return entries_.empty(); });
  }

  void work() {
    std::unique_lock lock(mutex_);
    for (;;) {
      changed_.wait(lock, [this] { return ended_ || !entries_.empty(); });
      if (entries_.empty()) return;
      // The entry stays in the queue while it is shown: an empty queue means that everything has been shown.
      const Entry& entry = entries_.front();
      lock.unlock();
      show(entry);
      lock.lock();
      entries_.pop_front();
      changed_.notify_all();
    }
  }

  void show(const Entry& entry) {
    if (entry.actions & sc_core::SC_DISPLAY) {
      std::cout.clear();  // an earlier write may have failed on a full disk
      std::cout << std::endl << entry.text << std::endl;
      if (!std::cout && entry.isError) std::cerr << entry.text << std::endl;
    }
    const char* file = sc_core::sc_report_handler::get_log_file_name();
    if (!(entry.actions & sc_core::SC_LOG) || !file) return;
    if (!log_.is_open()) log_.open(file);
    if (!log_) return;
    log_ << entry.time << ": " << entry.text << std::endl;
    if (!log_)
      std::cout << "\nError: --log: cannot write to '" << file << "'; the log ends here" << std::endl;
  }

  const size_t bound_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Entry> entries_;  // a deque, so that the first entry doesn't move when others are added
  bool ended_ = false;
  std::ofstream log_;
  std::thread thread_;
};

void scx_report_handler::take(const sc_core::sc_report& report, const unsigned& wanted) {
  sc_core::sc_actions actions = wanted;
  // SystemC ends every run with the message that it was stopped. Users needn't see it.
  const bool isStopMessage = std::strcmp(report.get_msg(), "Simulation stopped by user.") == 0;
  const bool isUnwanted = current && current->isQuiet_ && report.get_severity() == sc_core::SC_INFO;
  if (isStopMessage || isUnwanted) actions &= ~sc_core::SC_DISPLAY;
  if (current) actions = current->display_->take(report, actions);
  if (actions) sc_core::sc_report_handler::default_handler(report, actions);
}

scx_report_handler::scx_report_handler() {
  using sc_core::sc_report_handler;
  sc_report_handler::set_handler(&take);
  if (const char* on = std::getenv("QN_SCX_DEPRECATION_WARNINGS"); on && std::atoi(on) <= 0) {
    sc_report_handler::set_actions(kDeprecated, sc_core::SC_DO_NOTHING);
  }
  if (const char* level = std::getenv("QN_SCX_VERBOSITY_LEVEL")) set_verbosity(std::atoi(level));
  const char* const bound = std::getenv("QN_SCX_ASYNC_REPORT_MAX_SIZE");
  const bool isAsync = std::getenv("QN_SCX_ENABLE_ASYNC_REPORT");
  display_ = std::make_unique<Display>(!isAsync ? 0 : bound ? std::max(1, std::atoi(bound)) : 4096);
  current = this;
}

scx_report_handler::~scx_report_handler() {
  if (sc_core::sc_report_handler::get_count(kDeprecated) > 0) {
    info(kDeprecated,
         "You can turn off warnings about\n"
         "              Lumetra deprecated features by placing this method call\n"
         "              as the first statement in your sc_main() function:\n\n"
         "  sc_core::sc_report_handler::set_actions(scx::SCX_ID_QN_DEPRECATION, sc_core::SC_DO_NOTHING);\n");
  }
  current = nullptr;
  sc_core::sc_report_handler::set_handler(nullptr);
}

bool scx_report_handler::hasWholeLog() const { return display_->hasWholeLog(); }

void scx_report_handler::set_verbosity(int level) { sc_core::sc_report_handler::set_verbosity_level(level); }

int scx_report_handler::verbosity() const { return sc_core::sc_report_handler::get_verbosity_level(); }

void scx_report_handler::report(int severity, const ReportTitle& title, const char* format,
                                va_list arguments) {
  std::string text = kt::formatText(format, arguments);
  std::lock_guard lock(mutex_);
  sc_core::sc_report_handler::report(static_cast<sc_core::sc_severity>(severity), title.text, text.c_str(),
                                     withoutDirectories(title.file), title.line);
}

void scx_report_handler::info(ReportTitle title, const char* format, ...) {
  if (verbosity() < kAnnouncement) return;
  va_list arguments;
  va_start(arguments, format);
  report(sc_core::SC_INFO, title, format, arguments);
  va_end(arguments);
}

void scx_report_handler::info_at(int level, ReportTitle title, const char* format, ...) {
  if (verbosity() < level) return;
  va_list arguments;
  va_start(arguments, format);
  report(sc_core::SC_INFO, title, format, arguments);
  va_end(arguments);
}

void scx_report_handler::warning(ReportTitle title, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  report(sc_core::SC_WARNING, title, format, arguments);
  va_end(arguments);
}

void scx_report_handler::error(ReportTitle title, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  report(sc_core::SC_ERROR, title, format, arguments);
  va_end(arguments);
}

void scx_report_handler::fatal(ReportTitle title, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  report(sc_core::SC_FATAL, title, format, arguments);
  va_end(arguments);
}

void Trace::operator()(const char* format, ...) const {
  if (!current || current->verbosity() < scx_report_handler::kTrace) return;
  va_list arguments;
  va_start(arguments, format);
  current->report(sc_core::SC_INFO, title_, format, arguments);
  va_end(arguments);
}

scx_report_handler& getReportHandler() {
  if (current) return *current;
  std::fputs("Fatal: simulation not properly initialized: did you forget to call scx_initialize()?\n",
             stderr);
  std::exit(1);
}

}  // namespace scx
