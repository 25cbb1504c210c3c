#include "components/parameter.h"

#include <algorithm>

#include "components/view/records.h"
#include "foundations/numbers.h"
#include "foundations/text.h"

namespace kt {

ParameterValue::ParameterValue(Hex value)
    : number(value.number),
      text(formatText("0x%0*llX", value.digits, static_cast<unsigned long long>(value.number))) {}

// ---- Limits

namespace {
bool rangeChecks = true;
}

void skipRangeChecks() { rangeChecks = false; }

int64_t Limits::nearest(int64_t value) const {
  if (min <= max) return std::clamp(value, min, max);
  return static_cast<int64_t>(std::clamp(uint64_t(value), uint64_t(min), uint64_t(max)));
}

bool Limits::accept(int64_t value) const {
  const bool isOpen = max == Limits().max || min == Limits().min;
  return !rangeChecks || isOpen || nearest(value) == value;
}

// ---- Texts and values

std::optional<ParameterValue> ParameterInfo::read(std::string_view text, std::string& fault) const {
  switch (kind) {
    case Kind::Text:
      if (text.size() < eslapi::KUMOParameterValue_t().stringValue.size()) return std::string(text);
      fault = "string value length exceeds maximum";
      return {};
    case Kind::Bool: {
      bool error = false;
      const bool value = stringToBool(text, &error);
      if (!error) return value;
      fault = "invalid boolean value";
      return {};
    }
    case Kind::Integer:
      if (const auto number = parseNumber(text)) return static_cast<int64_t>(*number);
      fault = "invalid integer value";
      return {};
  }
  fault = "unknown parameter type";
  return {};
}

std::optional<ParameterValue> ParameterInfo::parse(std::string_view text, std::string& fault) const {
  const auto value = read(text, fault);
  if (!value) return {};
  if (kind != Kind::Integer || limits.accept(value->number)) return clamp(*value);
  fault = "value is out of range";
  return {};
}

std::optional<ParameterValue> ParameterInfo::parseClamped(std::string_view text, std::string& fault) const {
  const auto value = read(text, fault);
  return value ? std::optional(clamp(*value)) : std::nullopt;
}

ParameterValue ParameterInfo::clamp(ParameterValue value) const {
  if (kind != Kind::Integer) return value;
  const int64_t nearest = limits.nearest(value.number);
  return nearest == value.number ? value : ParameterValue(nearest);
}

std::string ParameterInfo::defaultText() const {
  return kind == Kind::Text ? defaultValue.text : std::to_string(defaultValue.number);
}

// ---- Records

ParameterInfo ParameterInfo::of(const eslapi::KUMOParameterInfo_t& record) {
  const bool hasLimits = record.minValue < 0 || record.maxValue != 0;  // plug-ins may leave them out
  ParameterInfo info{.name = record.name.str(),
                     .kind = static_cast<Kind>(record.dataType),
                     .limits = hasLimits ? Limits{record.minValue, record.maxValue} : Limits{},
                     .description = record.description.str(),
                     .change = record.isRunTime ? Change::AtRunTime : Change::AtStart};
  info.defaultValue.number = record.defaultValue;
  info.defaultValue.text = record.defaultString.str();
  return info;
}

eslapi::KUMOParameterInfo_t ParameterInfo::record() const {
  return {.id = id(),
          .name = name,
          .dataType = static_cast<eslapi::KUMOParameterType_t>(kind),
          .description = description,
          .isRunTime = change == Change::AtRunTime,
          .minValue = limits.min,
          .maxValue = limits.max,
          .defaultValue = defaultValue.number,
          // Types that number their parameters only give a default text for texts.
          .defaultString = fixedId && kind != Kind::Text ? "" : defaultValue.text};
}

ParameterValue ParameterInfo::valueOf(const eslapi::KUMOParameterValue_t& record) const {
  if (kind == Kind::Text) return record.stringValue.str();
  return kind == Kind::Bool ? ParameterValue(record.intValue != 0) : ParameterValue(record.intValue);
}

eslapi::KUMOParameterValue_t ParameterInfo::record(const ParameterValue& value) const {
  eslapi::KUMOParameterValue_t record{.parameterID = id(),
                                      .dataType = static_cast<eslapi::KUMOParameterType_t>(kind)};
  if (kind == Kind::Text) {
    record.stringValue = value.text;
  } else {
    record.intValue = value.number;
  }
  return record;
}

}  // namespace kt
