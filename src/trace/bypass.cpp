#include "trace/bypass.h"

#include <iostream>

#include "foundations/numbers.h"
#include "foundations/text.h"
#include "trace/event_source.h"

namespace kt {
namespace {

constexpr int kWithNames = 1;

std::string bytesText(std::string_view bytes) {
  std::string text;
  for (const unsigned char byte : bytes) text += formatText(text.empty() ? "%02x" : ":%02x", byte);
  return text;
}

}  // namespace

BypassTraceConsumer* BypassTraceConsumer::shared() {
  static BypassTraceConsumer consumer(std::cerr, environmentNumber("QN_TRACE_BYPASS_FORMAT"));
  static const bool wanted = environmentNumber("QN_TRACE_BYPASS") != 0;
  return wanted ? &consumer : nullptr;
}

void BypassTraceConsumer::print(const EventSourceBase& source, std::span<const TraceValue> values) {
  std::string name = source.fullName();
  if (format_ == kWithNames) name = replaceAll(name, "<UNKNOWN COMPONENT>.", "");

  std::string line = values.empty() ? name + ": " : "";
  for (size_t i = 0; i < values.size(); ++i) {
    const KTEventFieldType& field = *source.fieldByIndex(i);
    const TraceValue& value = values[i];
    const std::string label = (i == 0 ? name + ":" : "") + " " + field.fieldName();
    if (field.hasVariableSize()) {
      if (field.fieldType() == FieldType::Text) {
        line.append(label).append(": ").append(value.data);
      } else {
        const std::string_view bytes = value.data.substr(0, field.fieldMaxSize());
        line += formatText("%s[%zu]: ", label.c_str(), bytes.size()) + bytesText(bytes);
      }
    } else if (field.fieldType() == FieldType::Bool) {
      line += label + (value.number ? ": Y" : ": N");
    } else if (field.fieldType() == FieldType::Float) {
      line += formatText("%s: %g", label.c_str(), value.real);
    } else if (format_ == 0 || format_ == kWithNames) {
      line += label + ": ";
      const bool named = format_ == kWithNames && !field.enumEntries().empty();
      if (const char* text = named ? field.enumName(value.number) : nullptr) {
        line += text;
      } else {
        line += formatText(named ? "?0x%lx" : "0x%lx", value.number);
      }
    }
  }
  out_ << line + "\n" << std::flush;
}

}  // namespace kt
