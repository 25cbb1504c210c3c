// A library for usage reports that logs them instead of sending them. With FAULTY_ANALYTICS in the
// environment, it fails once the run has begun.
#include <cstdlib>
#include <ostream>
#include <stdexcept>

#include "analytics/analytics_library.h"

namespace {

const bool isFaulty = std::getenv("FAULTY_ANALYTICS");

class Session final : public analytics::TrackingSession {
 public:
  explicit Session(std::ostream& log) : log_(log) {}
  bool recordValue(const analytics::DataPoint& point, const std::string& value) override {
    if (isFaulty && point.category == "SimulationInfo") throw std::runtime_error("no " + point.name);
    log_ << point.category << "." << point.name << "=" << value << std::endl;
    return true;
  }
  void endSession() override { log_ << "End" << std::endl; }

 private:
  std::ostream& log_;
};

class Analytics final : public analytics::Analytics {
 public:
  explicit Analytics(std::ostream& log) : log_(log) {}
  void startDataGathering() override {}
  void stopDataGathering() override {
    if (isFaulty) throw 1;
  }
  std::shared_ptr<analytics::TrackingSession> createTrackingSession() override {
    return std::make_shared<Session>(log_);
  }
  void addDataPoint(const analytics::DataPoint&) override {}

 private:
  std::ostream& log_;
};

}  // namespace

extern "C" std::string analytics_defaultConfigFilePath(const char*, const char*) { return "/tmp"; }

extern "C" std::unique_ptr<analytics::Analytics> analytics_createAnalytics(
    const analytics::ProductInformation&, const analytics::Configuration&, bool, std::ostream& log) {
  return std::make_unique<Analytics>(log);
}
