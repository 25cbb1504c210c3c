#include "runtime/usage_reports.h"

namespace scx {

UsageReports::UsageReports(kt::Component& engine) {
  port_.track_data.addBinding(
      [this](const std::string& feature, const std::string& kind) { return track(feature, kind); });
  engine.publishPeerPort("$analytics", port_);
}

void UsageReports::start(const std::string& platform) {
  if (platform.find("Validation_") != std::string::npos) return;
  client_ = kt::Analytics::create(platform);
  if (!client_) return;
  for (const auto& [feature, kind] : unsent_) client_->sendEvent(feature, kind);
}

bool UsageReports::track(const std::string& feature, const std::string& kind) {
  if (client_) return client_->sendEvent(feature, kind);
  unsent_.emplace_back(feature, kind);
  return true;
}

}  // namespace scx
