// The counters of a bus bridge, for its debug view and its report.
#pragma once

#include <chrono>
#include <cstdint>
#include <fstream>
#include <ostream>
#include <span>
#include <string>

namespace tq {

struct BridgeStatistics {
  uint64_t cReadAccess = 0, cWriteAccess = 0;
  uint64_t cChannelRead = 0, cChannelReadPrefetch = 0, cChannelReadBurst = 0;
  uint64_t cCacheHitRead = 0, cLastCacheRead = 0, cExclRead = 0, cDeviceRead = 0, totDeviceTimeRead = 0;
  uint64_t cChannelWrite = 0, cChannelWritePrefetch = 0, cChannelWriteBurst = 0;
  uint64_t cCacheHitWrite = 0, cLastCacheWrite = 0, cExclWrite = 0, cDeviceWrite = 0, totDeviceTimeWrite = 0;
  uint64_t cRevokeFromDevice = 0, totRevokeMonTime = 0;
  uint64_t cRevokeReadOnWrite = 0, cRevokeWriteOnRead = 0, totRevokeRWTime = 0;
  uint64_t maxReadChannelSize = 0, maxWriteChannelSize = 0, maxRevokeRoWSize = 0;
  uint64_t maxReadCacheSize = 0, maxWriteCacheSize = 0;

  static constexpr double tickPeriodMs = 1e-6;  // times are in nanoseconds

  struct Row {
    uint64_t BridgeStatistics::*value;
    const char* name;
    const char* description;
    const char* label;  // in the report
    bool isTime = false;
  };
  static std::span<const Row> rows();

  void report(std::ostream& out, const std::string& name) const;
};

/// Where a report goes: "stdout", "stderr", nowhere for "null" and the empty name, or to a file of its own.
class ReportTarget {
 public:
  /// The suffix is appended to the name of a file.
  ReportTarget(const std::string& name, const std::string& suffix);
  explicit operator bool() const { return out_ != nullptr; }
  std::ostream& operator*() { return *out_; }

 private:
  std::ofstream file_;
  std::ostream* out_ = nullptr;
};

/// Adds the time that it exists to a counter, unless that is null.
class Stopwatch {
 public:
  explicit Stopwatch(uint64_t* total) : total_(total), start_(total ? now() : 0) {}
  ~Stopwatch() {
    if (total_) *total_ += now() - start_;
  }
  static uint64_t now() {
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
  }

 private:
  uint64_t* const total_;
  const uint64_t start_;
};

}  // namespace tq
