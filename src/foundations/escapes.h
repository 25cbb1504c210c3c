// For authors of components: texts with unprintable characters, and paths from any host system.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kt {

/// Escapes the text for a C string literal. `isStrict` also escapes '@' and "??", which older tools misread.
std::string escape(std::string_view text, bool isStrict = false);
/// Undoes escape(). A backslash before any other character is dropped.
std::string unescape(std::string_view text);
/// Returns an identifier unchanged, and any other text in double quotes.
std::string quoteIfNeeded(std::string_view text);

void appendUtf8(std::string& text, uint32_t character);

std::string_view commonPrefix(std::string_view a, std::string_view b);
std::string_view commonSuffix(std::string_view a, std::string_view b);
/// What follows the last '/', or the last '\\' if there is no '/'.
std::string_view baseName(std::string_view path);

}  // namespace kt
