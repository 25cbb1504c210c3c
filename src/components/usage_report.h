// How components and the engine report which parts of the platform are used.
#pragma once

#include <string>

#include "framework/interfaces.h"
#include "framework/port.h"

namespace kt {

/// The engine's port "$analytics".
struct AnalyticsPort : Port {
  /// Whether the report was accepted.
  SlaveConnector<bool(const std::string& feature, const std::string& kind)> track_data{this, "track_data"};
};

/// Returns false if nobody accepts the report.
bool reportAnalytics(SimulationContext* context, const std::string& feature, const std::string& kind);

}  // namespace kt
