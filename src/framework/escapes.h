// For authors of components: texts with characters that can't be printed, and paths of any host.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kt {

/// What a C compiler would read as the text. `isStrict` also spares '@' and "??", which older tools take
/// amiss.
std::string escape(std::string_view text, bool isStrict = false);
/// The reverse; a backslash before any other character is dropped.
std::string unescape(std::string_view text);
/// The text itself when it is an identifier, otherwise in double quotes.
std::string quoteIfNeeded(std::string_view text);

void appendUtf8(std::string& text, uint32_t character);

std::string_view commonPrefix(std::string_view a, std::string_view b);
std::string_view commonSuffix(std::string_view a, std::string_view b);
/// What follows the last '/', or the last '\\' when there is none.
std::string_view baseName(std::string_view path);

}  // namespace kt
