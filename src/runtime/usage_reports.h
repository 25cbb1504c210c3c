// What the engine and components tell of their use, on the way to the client that reports it.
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
  /// Gives the engine its port "$analytics".
  explicit UsageReports(kt::Component& engine);

  /// Makes the client, which hears of all that there has been. Those who validate a platform don't use it.
  void start(const std::string& platform);
  /// False when the client refuses it.
  bool track(const std::string& feature, const std::string& kind);

 private:
  kt::AnalyticsPort port_;
  std::vector<std::pair<std::string, std::string>> early_;
  std::unique_ptr<kt::Analytics> client_;
};

}  // namespace scx
