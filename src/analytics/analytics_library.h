// The interface of a library that collects reports on how the platform is used. It isn't part of the
// platform: unless somebody has installed one, nothing is collected.
#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <string>

namespace analytics {

// The texts stay valid as long as the library's Analytics exists, these records only during its creation.
struct Configuration {
  const char* collector;
  const char* project;
};

struct ProductInformation {
  const char* maker;
  const char* name;
  const char* version;  // "major.minor"
  const char* patch;
  const char* edition;  // null: there is only one
  const char* platform;
  const char* configurationDirectory;
  int32_t kind = 3;  // a simulation
};

struct DataPoint;
class DataHistory;  // private to the library
class TrackingSession;

/// Whether a value is sent.
using SendPolicy = std::function<bool(const TrackingSession&, const DataPoint&, const DataHistory&)>;

struct DataPoint {
  std::string category;
  std::string name;
  std::string description;
  SendPolicy policy;
};

class TrackingSession {
 public:
  virtual ~TrackingSession() = default;
  /// Whether the value was accepted.
  virtual bool recordValue(const DataPoint& point, const std::string& value) = 0;
  virtual void endSession() = 0;
};

class Analytics {
 public:
  virtual ~Analytics() = default;
  virtual void startDataGathering() = 0;
  virtual void stopDataGathering() = 0;
  virtual std::shared_ptr<TrackingSession> createTrackingSession() = 0;
  /// The data point outlives this object.
  virtual void addDataPoint(const DataPoint& point) = 0;
};

// The library exports these functions with C linkage, so that compilers agree on their names:
// "analytics_defaultConfigFilePath", "analytics_createAnalytics" and "analytics_sendOncePerSession".

/// Returns the directory for the library's settings.
using DefaultConfigFilePath = std::string(const char* product, const char* version);
using CreateAnalytics = std::unique_ptr<Analytics>(const ProductInformation& product,
                                                   const Configuration& configuration, bool isEnabled,
                                                   std::ostream& log);
using SessionPolicy = bool(const TrackingSession&, const DataPoint&, const DataHistory&);

}  // namespace analytics
