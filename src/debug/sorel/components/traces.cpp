#include "debug/sorel/components/parts.h"

#include <cstring>
#include <iostream>

#include "debug/sorel/services/events.h"

namespace sorel {

using namespace eslapi;

namespace {

/// Offers a component's trace source as an event source. Each stream only gets the fields its client wants.
class TraceEventSource final : public SorelEventSource {
 public:
  TraceEventSource(kt::EventSourceBase& source, const Scheduler& scheduler)
      : SorelEventSource(describe(source)), source_(source), scheduler_(scheduler) {
    for (const auto& field : info.fieldInfos) sizeNames_.push_back(field.name + "__size");
  }

  int32_t prepare(EventStream& stream) override {
    for (const std::string& field : stream.fields()) {
      if (!source_.fieldByName(field)) return E_unknown_event_field;
    }
    return E_ok;
  }
  int32_t join(EventStream& stream) override {
    classFor(stream).registerCallback(deliver, &stream);
    return E_ok;
  }
  int32_t leave(EventStream& stream) override {
    return classFor(stream).unregisterCallback(deliver, &stream) ? E_ok : E_error_disabling_event_stream;
  }

 private:
  static EventSourceInfo describe(const kt::EventSourceBase& source) {
    constexpr const char* kTypes[] = {"uint", "int", "bool", "uint", "float", "string"};  // by kt::FieldType
    EventSourceInfo info{.name = source.sourceName(), .description = source.sourceDescription()};
    for (size_t i = 0; i < source.fieldCount(); ++i) {
      const kt::KTEventFieldType& field = *source.fieldByIndex(i);
      auto& described =
          info.fieldInfos.emplace_back(field.fieldName(), kTypes[static_cast<size_t>(field.fieldType())],
                                       field.fieldSize(), field.fieldDescription());
      for (const auto& [value, symbol] : field.enumEntries()) described.enums.push_back({value, symbol, ""});
    }
    return info;
  }

  kt::KTEventClass& classFor(const EventStream& stream) const {
    uint32_t mask = 0;
    for (const std::string& field : stream.fields()) mask |= 1u << source_.fieldByName(field)->fieldIndex();
    return source_.eventClassFor(mask);
  }

  static void deliver(void* user, const kt::KTEventClass& eventClass, const uint8_t* record) {
    auto& stream = *static_cast<EventStream*>(user);
    const auto& source = static_cast<const TraceEventSource&>(stream.source);
    Members fields;
    for (size_t i = 0; i < eventClass.classFieldCount(); ++i) {
      source.addField(fields, eventClass.classField(i), eventClass.fieldValue(i, record));
    }
    stream.deliver(kt::timeOfCaller(source.scheduler_), kNone, fields);
  }

  void addField(Members& fields, const kt::KTEventFieldType& field, const kt::TraceValue& value) const {
    const std::string_view name = field.fieldName();
    switch (field.fieldType()) {
      case kt::FieldType::Text:
        fields.emplace_back(name, value.data);
        return;
      case kt::FieldType::Bool:
        fields.emplace_back(name, value.number != 0);
        return;
      case kt::FieldType::Signed:
        fields.emplace_back(name, static_cast<int64_t>(value.number));
        return;
      case kt::FieldType::Float:
        fields.emplace_back(name, value.real);
        return;
      default:
        break;
    }
    if (!field.hasVariableSize()) {
      fields.emplace_back(name, value.number);
      return;
    }
    Words words((value.data.size() + 7) / 8);
    std::memcpy(words.data(), value.data.data(), value.data.size());
    fields.emplace_back(sizeNames_[field.fieldIndex()], value.data.size());  // the last word may be padded
    fields.emplace_back(name, words);
  }

  kt::EventSourceBase& source_;
  const Scheduler& scheduler_;
  std::vector<std::string> sizeNames_;  // names for the sizes of fields of any length
};

}  // namespace

void publishTraceSources(kt::ComponentTrace& trace, const Scheduler& scheduler, SorelInstance& instance) {
  auto& events = instance.get<SorelInstanceEvent>();
  for (size_t i = 0; i < trace.sourceCount(); ++i) {
    auto source = std::make_unique<TraceEventSource>(trace.sourceByIndex(i), scheduler);
    if (events.findEventSource(source->info.name)) {
      std::cerr << "WARNING: Trace Source " << source->info.name << " already added for this Sorel instance"
                << std::endl;
    } else {
      events.addEventSource(std::move(source));
    }
  }
  instance.registerCppInterface("ComponentTraceInterface", &trace,
                                "Get C++ host-pointer to QTR::ComponentTraceInterface of this instance.");
}

}  // namespace sorel
