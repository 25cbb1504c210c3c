// Text helpers that the whole program shares.
#pragma once

#include <cstdarg>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace kt {

constexpr std::string_view kWhiteSpace = " \t\n\r\v\f";

/// A printf that returns its text, of any length.
[[gnu::format(printf, 1, 2)]] std::string formatText(const char* format, ...);
std::string formatText(const char* format, va_list arguments);

/// The text without white space at both ends.
std::string_view trim(std::string_view text);
/// Where the spaces, tabs and line ends from a place on are over.
size_t skipBlanks(std::string_view text, size_t place);

bool equalsIgnoreCase(std::string_view a, std::string_view b);

std::string replaceAll(std::string_view text, std::string_view from, std::string_view to);

/// The pieces between separators, empty ones too; an empty text has none. `limit` separators split at most.
std::vector<std::string_view> split(std::string_view text, char separator, size_t limit = std::string::npos);

/// As `split`, but a separator in quotes doesn't split; each piece is trimmed and loses its own quotes.
std::vector<std::string_view> splitQuoted(std::string_view text, char separator);

/// The text without the pair of " or ' that encloses it, if there is one.
std::string_view unquote(std::string_view text);

template <class Texts>
std::string join(const Texts& texts, std::string_view separator) {
  std::string all;
  bool first = true;
  for (const auto& text : texts) {
    if (!first) all += separator;
    all += text;
    first = false;
  }
  return all;
}

/// The text as a C string literal.
std::string quote(std::string_view text);

/// The name that a list holds for a value, or `otherwise` if it has none; a null is a gap in the list.
template <class Value>
const char* nameIn(std::span<const char* const> names, Value value, const char* otherwise) {
  const auto index = static_cast<size_t>(value);
  return index < names.size() && names[index] ? names[index] : otherwise;
}

/// A letter or '_' followed by letters, digits and '_'.
bool isIdentifier(std::string_view text);
/// Identifiers that are joined by "::", and perhaps a member behind them: "ZURN::Builtin.ControlProtocol".
bool isQualifiedName(std::string_view text);
/// The text with '_' for every character that an identifier can't hold.
std::string makeIdentifier(std::string_view text);

/// The dotted name of something inside the parent; either may be empty.
std::string childName(std::string_view parent, std::string_view name);
/// Whether a dotted instance name is the parent's or lies below it; every name lies below the empty one.
bool isSameOrChildName(std::string_view name, std::string_view parent);

}  // namespace kt
