// The values that users give to parameters as text, on a command line or in a file.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "debug/sorel/services/resources.h"

namespace sorel {

/// An integer of any width as words, the lowest first: decimal, 0x hexadecimal, 0b binary or octal with a
/// leading 0. A decimal one may end in k, m, g, t or p for a power of 1024. A negative one has its sign in
/// all bits of the last word. Nothing for any other text, and for a '-' when only unsigned ones are wanted.
std::optional<Words> parseWideInteger(std::string_view text, bool unsignedOnly);

/// What a text means for the parameter: the value of that symbol, the text itself, or the words of a number.
std::optional<SorelValue> parameterValueFromText(std::string_view text, const ResourceInfo& parameter);

/// The text that stands for the parameter's default.
std::string defaultTextOf(const ResourceInfo& parameter);

}  // namespace sorel
