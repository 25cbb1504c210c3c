// How components and the engine tell what is used of the platform.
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

/// False when there is nobody to hear it.
bool reportAnalytics(SimulationContext* context, const std::string& feature, const std::string& kind);

}  // namespace kt
