// Collects what the engine and components report about their use, for the client that sends it.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "analytics/analytics.h"
#include "components/usage_report.h"
#include "framework/component.h"

namespace scx {

class UsageReports {
 public:
  /// Adds the port "$analytics" to the engine.
  explicit UsageReports(kt::Component& engine);

  /// Creates the client and sends it all earlier reports. Does nothing for validation platforms.
  void start(const std::string& platform);
  /// Returns false if the client refuses the report.
  bool track(const std::string& feature, const std::string& kind);

 private:
  kt::AnalyticsPort port_;
  std::vector<std::pair<std::string, std::string>> unsent_;
  std::unique_ptr<kt::Analytics> client_;
};

}  // namespace scx
