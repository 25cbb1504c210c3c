// Parameter values as users write them, checked against the parameter's description.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "components/view/records.h"

namespace eslapi {

/// The value that a text stands for; nothing, and the reason in `fault`, when it doesn't suit the parameter.
std::optional<KUMOParameterValue_t> parseParameterValue(const KUMOParameterInfo_t& info,
                                                        std::string_view text, std::string& fault);

/// Strings as they are, "true" or "false", and numbers in decimal.
std::string textOf(const KUMOParameterValue_t& value);
std::string defaultTextOf(const KUMOParameterInfo_t& info);

bool isInRange(int64_t value, const KUMOParameterInfo_t& info);
/// From now on every number is in range, for all parameters of the process.
void skipRangeChecks();

}  // namespace eslapi
