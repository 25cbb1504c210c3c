#include "components/parameter_values.h"

#include <limits>

#include "framework/numbers.h"

namespace eslapi {
namespace {
bool rangeChecks = true;
}

void skipRangeChecks() { rangeChecks = false; }

bool isInRange(int64_t value, const KUMOParameterInfo_t& info) {
  const auto [min, max] = std::pair(info.minValue, info.maxValue);
  using Limits = std::numeric_limits<int64_t>;
  if (!rangeChecks || max == Limits::max() || min == Limits::min()) return true;
  if (min <= max) return min <= value && value <= max;
  return uint64_t(min) <= uint64_t(value) && uint64_t(value) <= uint64_t(max);  // a range beyond 2^63
}

std::optional<KUMOParameterValue_t> parseParameterValue(const KUMOParameterInfo_t& info,
                                                        std::string_view text, std::string& fault) {
  KUMOParameterValue_t value{.parameterID = info.id, .dataType = info.dataType};
  auto refuse = [&](const char* reason) {
    fault = reason;
    return std::nullopt;
  };
  switch (info.dataType) {
    case KUMO_PARAM_STRING:
      if (text.size() >= value.stringValue.size()) return refuse("string value length exceeds maximum");
      value.stringValue = text;
      return value;
    case KUMO_PARAM_BOOL: {
      bool error = false;
      value.intValue = kt::stringToBool(text, &error);
      if (error) return refuse("invalid boolean value");
      return value;
    }
    case KUMO_PARAM_INT: {
      const auto number = kt::parseNumber(text);
      if (!number) return refuse("invalid integer value");
      value.intValue = int64_t(*number);
      if (!isInRange(value.intValue, info)) return refuse("value is out of range");
      return value;
    }
    default:
      return refuse("unknown parameter type");
  }
}

std::string textOf(const KUMOParameterValue_t& value) {
  switch (value.dataType) {
    case KUMO_PARAM_STRING:
      return value.stringValue.str();
    case KUMO_PARAM_BOOL:
      return value.intValue ? "true" : "false";
    case KUMO_PARAM_INT:
      return std::to_string(value.intValue);
    default:
      return {};
  }
}

std::string defaultTextOf(const KUMOParameterInfo_t& info) {
  return info.dataType == KUMO_PARAM_STRING ? info.defaultString.str() : std::to_string(info.defaultValue);
}

}  // namespace eslapi
