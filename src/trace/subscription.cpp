#include "trace/subscription.h"

#include <stdexcept>
#include <string>

namespace kt {
namespace {

[[noreturn]] void fail(const EventSourceBase& source, std::string_view field, const char* fault) {
  throw std::invalid_argument("trace source " + source.fullName() + ": " + fault + " " + std::string(field));
}

KTEventClass& eventsWith(EventSourceBase& source, TraceSubscription::Fields fields) {
  uint32_t mask = 0;
  for (const std::string_view name : fields) {
    const KTEventFieldType* field = source.fieldByName(name);
    if (!field) fail(source, name, "there is no field");
    mask |= 1u << field->fieldIndex();
  }
  return source.eventClassFor(mask);
}

}  // namespace

TraceSubscription::Listener::Listener(EventSourceBase& source, Fields fields,
                                      std::initializer_list<bool> areData)
    : events_(eventsWith(source, fields)) {
  if (fields.size() != areData.size())
    throw std::invalid_argument("trace source " + source.fullName() + ": each field needs one argument");
  for (auto isData = areData.begin(); const std::string_view name : fields) {
    positions_.push_back(events_.classFieldPosition(name));
    if (events_.classField(positions_.back()).hasVariableSize() != *isData++)
      fail(source, name, "the listener confuses text and number in the field");
  }
}

TraceSubscription::Listener::~Listener() { events_.unregisterCallback(&call, this); }

void TraceSubscription::Listener::start(React react) {
  react_ = std::make_shared<const React>(std::move(react));
  events_.registerCallback(&call, this);
}

}  // namespace kt
