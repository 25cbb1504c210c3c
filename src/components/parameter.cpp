#include "components/parameter.h"

#include <algorithm>

#include "components/view/records.h"
#include "framework/component.h"
#include "framework/text.h"

namespace kt {

ParameterValue::ParameterValue(Hex value)
    : number(value.number),
      text(formatText("0x%0*llX", value.digits, static_cast<unsigned long long>(value.number))) {}

uint32_t ParameterInfo::id() const { return parameterId(name); }

eslapi::KUMOParameterInfo_t ParameterInfo::record() const {
  return {.id = id(),
          .name = name,
          .dataType = static_cast<eslapi::KUMOParameterType_t>(kind),
          .description = description,
          .isRunTime = change == Change::AtRunTime,
          .minValue = limits.min,
          .maxValue = limits.max,
          .defaultValue = defaultValue.number,
          .defaultString = defaultValue.text};
}

ParameterValue ParameterInfo::clamp(ParameterValue value) const {
  if (kind != Kind::Integer || limits.max < limits.min) return value;
  const int64_t clamped = std::clamp(value.number, limits.min, limits.max);
  return clamped == value.number ? value : ParameterValue(clamped);
}

ParameterValue ParameterInfo::parse(const std::string& text) const {
  const Params given{{name, text}};
  const Params::Entry entry = given[name];
  switch (kind) {
    case Kind::Text:
      return text;
    case Kind::Bool:
      return static_cast<bool>(entry);
    case Kind::Integer:
      break;
  }
  return clamp(text.empty() ? defaultValue
                            : ParameterValue(static_cast<int64_t>(static_cast<uint64_t>(entry))));
}

}  // namespace kt
