// For tests: records the events of a trace source, each as a text such as "PADDR=1003 WIDTH=10 DATA=[0102]".
#pragma once

#include <string>
#include <vector>

#include "components/component_type.h"
#include "foundations/text.h"

namespace tq::test {

class EventLog {
 public:
  EventLog(kt::WroughtComponent& component, const char* source)
      : class_(component.trace.sourceByName(source)->eventClassFor(~0u)) {
    class_.registerCallback(&EventLog::add, this);
  }
  ~EventLog() { class_.unregisterCallback(&EventLog::add, this); }
  EventLog(const EventLog&) = delete;
  EventLog& operator=(const EventLog&) = delete;

  /// The events since the last call.
  std::vector<std::string> take() { return std::exchange(events_, {}); }

 private:
  static void add(void* self, const kt::KTEventClass& eventClass, const uint8_t* record) {
    std::string text;
    for (size_t i = 0; i < eventClass.classFieldCount(); ++i) {
      const kt::KTEventFieldType& field = eventClass.classField(i);
      const kt::TraceValue value = eventClass.fieldValue(i, record);
      text.append(i ? " " : "").append(field.fieldName()).append("=");
      if (field.hasVariableSize()) {
        text += "[";
        for (const char byte : value.data) text += kt::formatText("%02x", static_cast<uint8_t>(byte));
        text += "]";
      } else {
        text += kt::formatText("%llx", static_cast<unsigned long long>(value.number));
      }
    }
    static_cast<EventLog*>(self)->events_.push_back(text);
  }

  kt::KTEventClass& class_;
  std::vector<std::string> events_;
};

}  // namespace tq::test
