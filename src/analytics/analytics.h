// Reports which platform is used, for how long, and with which debug servers and devices.
//
// The reports go to a library that is delivered separately. Without it, which is the normal case, nothing
// leaves the machine. Users control this with environment variables, which only need to exist:
//
//   ZURN_DISABLE_ANALYTICS              no reports at all; the option --disable-analytics does the same
//   ZURN_LUMETRA_ANALYTICS_LOG_ENABLE   shows on the standard error stream what is reported
//   ZURN_LUMETRA_ANALYTICS_CONFIG_DIR   the directory for the library's settings, if it has none itself
//
// To find faults in the library, ZURN_LUMETRA_ANALYTICS_NO_ followed by LIBRARY, CONFIG_PATH, CREATE,
// SEND_POLICY or SESSION switches off that part of it.
#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "analytics/analytics_library.h"
#include "foundations/dynamic_library.h"
#include "foundations/tee_stream.h"

namespace kt {

/// Reports on one run, from construction to destruction. Errors here never disturb the run.
class Analytics {
 public:
  /// Returns null if the user has switched reports off.
  static std::unique_ptr<Analytics> create(const std::string& platform);
  ~Analytics();

  /// Returns false if the library refuses the event. Events that come before the library is ready are sent at
  /// the end of the run.
  bool sendEvent(const std::string& type, const std::string& value);

 private:
  /// The parts of the library that exist and that the user hasn't switched off.
  struct Setup {
    analytics::DefaultConfigFilePath* configPath;
    analytics::CreateAnalytics* create;
    analytics::SessionPolicy* perSession;
    bool wantsSession;
    std::string configDirectory;
  };

  explicit Analytics(std::string platform);

  void attempt(const std::function<void()>& step);
  bool start(const Setup& setup);
  std::string checkConfigDirectory(const std::string& path);
  const analytics::DataPoint& addDataPoint(const char* category, const std::string& name,
                                           const char* description);
  bool sendNow(const std::string& type, const std::string& value);
  void say(const std::string& text);
  template <class Function>
  Function* find(const char* name, const char* part) const;

  DynamicLibrary library_;  // first, and so destroyed last: the others use its code
  const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
  std::string platform_;
  std::string configDirectory_;
  teeostream log_{256};
  analytics::SendPolicy policy_;
  std::deque<analytics::DataPoint> dataPoints_;
  std::map<std::string, const analytics::DataPoint*> events_;  // by type
  const analytics::DataPoint* length_ = nullptr;
  std::unique_ptr<analytics::Analytics> analytics_;
  std::shared_ptr<analytics::TrackingSession> session_;
  std::deque<std::pair<std::string, std::string>> pending_;
  std::future<bool> started_;  // the thread that starts the library uses all of the above
  bool isRunning_ = false;
};

}  // namespace kt
