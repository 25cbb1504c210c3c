#include "runtime/exit_codes.h"

#include "runtime/report_handler.h"

namespace scx {

namespace {

constexpr Trace trace("SimulationEngine");

bool isText(const kt::KTEventFieldType& field) { return field.fieldType() == kt::FieldType::Text; }

/// Says why the events of a source aren't exit codes; null if they are.
const char* findFault(const kt::EventSourceBase& source) {
  const auto* const code = source.fieldByName("EXITCODE");
  const auto* const kind = source.fieldByName("KIND");
  if (!code) return " field EXITCODE not present";
  if (code->hasVariableSize()) return " - EXITCODE is not an integer type";
  if (!kind) return " field KIND not present";
  if (!isText(*kind)) return " - KIND is not a string type";
  return nullptr;
}

}  // namespace

ExitCodes::ExitCodes(const kt::KTTraceManager& system, std::vector<ModelExitRecord>& records) {
  for (const auto& [component, source] : system.sourcesByName("ArchMsg.Error.exit_code")) {
    if (const char* const fault = findFault(*source)) {
      // Without this warning, the program would seem to have succeeded.
      getReportHandler().warning("SimulationEngine",
                                 "registerExitCodeTrace(): trace source %s of component %s%s -> skipping",
                                 source->sourceName().c_str(), component.c_str(), fault);
      continue;
    }
    trace("registerExitCodeTrace(): registering exit code for component %s", component.c_str());
    const auto add = [&records, component = component](int32_t code, std::string_view kind,
                                                       std::string_view reason) {
      records.push_back({code, component, std::string(kind), std::string(reason)});
    };
    const auto* const reason = source->fieldByName("REASON");
    if (reason && isText(*reason)) {
      subscriptions_.emplace_back(*source, kt::TraceSubscription::Fields{"EXITCODE", "KIND", "REASON"}, add);
    } else {
      subscriptions_.emplace_back(*source, kt::TraceSubscription::Fields{"EXITCODE", "KIND"},
                                  [add](int32_t code, std::string_view kind) { add(code, kind, ""); });
    }
  }
}

}  // namespace scx
