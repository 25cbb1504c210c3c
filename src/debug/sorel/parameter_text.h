// Converts the values of parameters that users give as text, on a command line or in a file.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "debug/sorel/services/resources.h"

namespace sorel {

/// Parses an integer of any width into words, the lowest first: decimal, 0x hexadecimal, 0b binary, or octal
/// with a leading 0. Decimal ones may end in k, m, g, t or p for a power of 1024. Negative ones are in two's
/// complement. Returns nothing for other texts, or for a '-' if `unsignedOnly` is set.
std::optional<Words> parseWideInteger(std::string_view text, bool unsignedOnly);

/// The value that a text gives the parameter: that of a symbol, the text itself, or the words of a number.
std::optional<SorelValue> parameterValueFromText(std::string_view text, const ResourceInfo& parameter);

/// The parameter's default as a text.
std::string defaultTextOf(const ResourceInfo& parameter);

}  // namespace sorel
