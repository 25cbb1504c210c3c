#include "components/usage_report.h"

#include "framework/component.h"

namespace kt {

bool reportAnalytics(SimulationContext* context, const std::string& feature, const std::string& kind) {
  Component* const engine = context ? context->getSimulationEngine() : nullptr;
  Port* const listener = engine ? engine->lookupPort("$analytics") : nullptr;
  AnalyticsPort port;
  return listener && port.connectTo(*listener) && port.track_data(feature, kind);
}

}  // namespace kt
