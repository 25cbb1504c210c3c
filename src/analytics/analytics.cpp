#include "analytics/analytics.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <iterator>
#include <string_view>

#include "foundations/paths.h"
#include "foundations/text.h"
#include "foundations/version.h"
#include "framework/interfaces.h"

namespace kt {
namespace {

constexpr const char* kLibrary = "zurnlumetraanalytics.1.1.1.dll";
constexpr analytics::Configuration kConfiguration{"ZURN", "Lumetra"};
constexpr const char *kMaker = "ZURN", *kProduct = "Lumetra";

/// The names of other platforms are private, and never reported.
constexpr std::string_view kOwnPlatforms[] = {"ZEP_KALU2_Ombra_DRX_710"};

const std::string kVersion(kProductVersion, std::string_view(kProductVersion).rfind('.'));
const std::string kPatch = kProductVersion + kVersion.size() + 1;

bool isSwitchedOff(const char* part) {
  return std::getenv((std::string("ZURN_LUMETRA_ANALYTICS_NO_") + part).c_str());
}

}  // namespace

std::unique_ptr<Analytics> Analytics::create(const std::string& platform) {
  if (std::getenv("ZURN_DISABLE_ANALYTICS")) return nullptr;
  return std::unique_ptr<Analytics>(new Analytics(platform));
}

Analytics::Analytics(std::string platform) : platform_(std::move(platform)) {
  if (std::getenv("ZURN_LUMETRA_ANALYTICS_LOG_ENABLE")) log_.streams.push_back(&std::cerr);
  std::string errors;
  if (!isSwitchedOff("LIBRARY"))
    library_ =
        DynamicLibrary::loadBesideModule(reinterpret_cast<const void*>(&isSwitchedOff), kLibrary, errors);
  if (!library_) {
    say(std::string("Enabled but can't find ") + kLibrary + " so doing nothing.");
    say("Error message: " + errors);
    return;
  }
  const char* const configDirectory = std::getenv("ZURN_LUMETRA_ANALYTICS_CONFIG_DIR");
  const Setup setup{
      find<analytics::DefaultConfigFilePath>("analytics_defaultConfigFilePath", "CONFIG_PATH"),
      find<analytics::CreateAnalytics>("analytics_createAnalytics", "CREATE"),
      find<analytics::SessionPolicy>("analytics_sendOncePerSession", "SEND_POLICY"),
      !isSwitchedOff("SESSION"),
      configDirectory ? configDirectory : "",
  };
  started_ = std::async(std::launch::async, [this, setup] {
    bool good = false;
    attempt([&] { good = start(setup); });
    return good;
  });
}

/// Runs a step of the library, which may throw anything, and reports its failure.
void Analytics::attempt(const std::function<void()>& step) {
  try {
    step();
  } catch (const std::exception& error) {
    say(std::string("The analytics library has failed: ") + error.what());
  } catch (...) {
    say("The analytics library has failed.");
  }
}

void Analytics::say(const std::string& text) { log_ << "ZURN Lumetra Analytics: " << text << std::endl; }

template <class Function>
Function* Analytics::find(const char* name, const char* part) const {
  return isSwitchedOff(part) ? nullptr : library_.getSymbol<Function>(name);
}

/// Runs on a thread of its own, since the library may be slow.
bool Analytics::start(const Setup& setup) {
  say("Initializing.");
  if (!setup.configPath) return false;
  configDirectory_ = checkConfigDirectory(setup.configPath(kProduct, kVersion.c_str()));
  say(setup.perSession ? "send policies supported. Using per session send policy."
                       : "send policies unsupported. Using default always send policy.");
  policy_ = setup.perSession ? analytics::SendPolicy(setup.perSession) : [](auto&...) { return true; };
  if (configDirectory_.empty() && !setup.configDirectory.empty())
    configDirectory_ = checkConfigDirectory(setup.configDirectory);
  if (configDirectory_.empty()) return false;
  if (std::ranges::find(kOwnPlatforms, platform_) == std::end(kOwnPlatforms)) platform_ = "Non-ZURN Platform";
  say("Version running is " + kVersion);

  if (!setup.create) {
    say("Can't find analytics library. Doing nothing.");
    return false;
  }
  const analytics::ProductInformation product{
      kMaker,  kProduct,          kVersion.c_str(),        kPatch.c_str(),
      nullptr, platform_.c_str(), configDirectory_.c_str()};
  analytics_ = setup.create(product, kConfiguration, true, log_);
  if (!analytics_) {
    say("Can't start analytics library. Doing nothing.");
    return false;
  }
  say("Starting data gathering.");
  analytics_->startDataGathering();
  if (setup.wantsSession) session_ = analytics_->createTrackingSession();
  if (!session_) return false;
  const auto& id = addDataPoint("PlatformInfo", "PlatformID", "ID of Platform");
  length_ = &addDataPoint("SimulationInfo", "SessionLength", "Session length in ms");
  const auto& standalone = addDataPoint("PlatformInfo", "Standalone", "Standalone prebuilt platform");
  const std::string isStandalone = isStandalonePlatform() ? "Yes" : "No";
  say("ID: " + platform_);
  say("Standalone (prebuilt) platform: " + isStandalone);
  session_->recordValue(id, platform_);
  session_->recordValue(standalone, isStandalone);
  return true;
}

std::string Analytics::checkConfigDirectory(const std::string& path) {
  say("Checking directory for configuration file.");
  if (!std::filesystem::path(path).is_absolute()) {
    say("Directory for configuration file is relative. Doing nothing.");
    return {};
  }
  std::error_code none;
  if (std::filesystem::is_directory(path, none)) {
    say("Directory for configuration file already exists.");
    return path;
  }
  const std::string made = createDirectories(path);
  say("Attempted to create path: \"" + path + "\" and " + (made.empty() ? "failed" : "succeeded."));
  return made;
}

const analytics::DataPoint& Analytics::addDataPoint(const char* category, const std::string& name,
                                                    const char* description) {
  const auto& point = dataPoints_.emplace_back(analytics::DataPoint{category, name, description, policy_});
  analytics_->addDataPoint(point);
  return point;
}

bool Analytics::sendEvent(const std::string& type, const std::string& value) {
  if (started_.valid() && started_.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
    isRunning_ = started_.get();
  if (isRunning_) return sendNow(type, value);
  pending_.emplace_back(type, value);
  return true;
}

bool Analytics::sendNow(const std::string& type, const std::string& value) {
  bool good = false;
  attempt([&] {
    const analytics::DataPoint*& point = events_[type];
    if (!point) point = &addDataPoint("SimulationInfo", type, "");
    good = session_->recordValue(*point, value);
  });
  say("Event type \"" + type + "\" with value \"" + value + "\"" + (good ? " sent." : " failed."));
  return good;
}

Analytics::~Analytics() {
  if (started_.valid()) isRunning_ = started_.get();
  if (!analytics_) {
    say("Nothing to stop.");
    return;
  }
  say("Stopping data gathering.");
  if (isRunning_) {
    for (const auto& [type, value] : pending_)
      if (!sendNow(type, value)) break;
    const std::chrono::duration<double, std::milli> length = std::chrono::steady_clock::now() - begin_;
    const std::string milliseconds = formatText("%g", length.count());
    say("Session length is " + milliseconds + " ms.");
    attempt([&] { session_->recordValue(*length_, milliseconds); });
    attempt([&] { session_->endSession(); });
  }
  attempt([&] { analytics_->stopDataGathering(); });
}

}  // namespace kt
