#include "runtime/exit_codes.h"

#include <stdexcept>

#include "runtime/report_handler.h"

namespace scx {

namespace {

constexpr Trace trace("SimulationEngine");

}  // namespace

ExitCodes::ExitCodes(const kt::KTTraceManager& system, std::vector<ModelExitRecord>& records) {
  for (const auto& [component, source] : system.sourcesByName("ArchMsg.Error.exit_code")) {
    const auto add = [&records, component = component](int32_t code, std::string_view kind,
                                                       std::string_view reason) {
      records.push_back({code, component, std::string(kind), std::string(reason)});
    };
    trace("registerExitCodeTrace(): registering exit code for component %s", component.c_str());
    try {
      if (source->fieldByName("REASON")) {
        subscriptions_.emplace_back(*source, kt::TraceSubscription::Fields{"EXITCODE", "KIND", "REASON"},
                                    add);
      } else {
        subscriptions_.emplace_back(*source, kt::TraceSubscription::Fields{"EXITCODE", "KIND"},
                                    [add](int32_t code, std::string_view kind) { add(code, kind, ""); });
      }
    } catch (const std::invalid_argument& fault) {
      getReportHandler().warning("SimulationEngine", "an exit code is ignored: %s", fault.what());
    }
  }
}

}  // namespace scx
