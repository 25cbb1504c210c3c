#include "runtime/exit_codes.h"

#include "runtime/report_handler.h"

namespace scx {
namespace {

constexpr const char* kSource = "ArchMsg.Error.exit_code";

/// The place of a field of one of these types, or KTEventClass::kNotFound.
uint32_t findField(const kt::KTEventClass& events, const char* name,
                   std::initializer_list<kt::FieldType> types) {
  const uint32_t i = events.classFieldPosition(name);
  if (i == kt::KTEventClass::kNotFound) return i;
  for (kt::FieldType type : types)
    if (events.classField(i).fieldType() == type) return i;
  return kt::KTEventClass::kNotFound;
}
uint32_t findNumber(const kt::KTEventClass& events, const char* name) {
  return findField(events, name, {kt::FieldType::Signed, kt::FieldType::Unsigned});
}
uint32_t findText(const kt::KTEventClass& events, const char* name) {
  return findField(events, name, {kt::FieldType::Text});
}

}  // namespace

ExitCodes::ExitCodes(const kt::KTTraceManager& system, std::vector<ModelExitRecord>& records) {
  for (size_t i = 0; i < system.componentCount(); ++i) {
    kt::EventSourceBase* source = system.componentTraceByIndex(i)->sourceByName(kSource);
    if (!source) continue;
    kt::KTEventClass& events = source->eventClassFor(0xFFFFFFFF);
    if (findNumber(events, "EXITCODE") == events.kNotFound || findText(events, "KIND") == events.kNotFound) {
      getReportHandler().warning("SimulationEngine", "%s of component %s has no EXITCODE or no KIND: ignored",
                                 kSource, system.componentName(i));
      continue;
    }
    subscriptions_.push_back(std::make_unique<Subscription>(events, system.componentName(i), records));
    events.registerCallback(&ExitCodes::record, subscriptions_.back().get());
  }
}

ExitCodes::~ExitCodes() {
  for (auto& subscription : subscriptions_)
    subscription->events.unregisterCallback(&ExitCodes::record, subscription.get());
}

void ExitCodes::record(void* subscription, const kt::KTEventClass& events, const uint8_t* event) {
  auto& [source, component, records] = *static_cast<Subscription*>(subscription);
  const uint32_t reason = findText(events, "REASON");
  records.push_back({int32_t(events.fieldValue(findNumber(events, "EXITCODE"), event).number), component,
                     std::string(events.fieldValue(findText(events, "KIND"), event).data),
                     reason == events.kNotFound ? "" : std::string(events.fieldValue(reason, event).data)});
}

}  // namespace scx
