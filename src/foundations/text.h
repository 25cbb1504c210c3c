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
/// The position of the first character from `place` on that isn't a space, a tab or a line end.
size_t skipBlanks(std::string_view text, size_t place);

bool equalsIgnoreCase(std::string_view a, std::string_view b);

std::string replaceAll(std::string_view text, std::string_view from, std::string_view to);

/// Splits a text at the first `limit` separators. The pieces may be empty, but an empty text has none.
std::vector<std::string_view> split(std::string_view text, char separator, size_t limit = std::string::npos);

/// Like `split`, but a separator in quotes doesn't split. Each piece is trimmed and loses its own quotes.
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

/// The name in a list at the index `value`, or `otherwise` if it is null or beyond the end.
template <class Value>
const char* nameIn(std::span<const char* const> names, Value value, const char* otherwise) {
  const auto index = static_cast<size_t>(value);
  return index < names.size() && names[index] ? names[index] : otherwise;
}

/// Whether the text is a letter or '_' followed by letters, digits and '_'.
bool isIdentifier(std::string_view text);
/// Whether the text is identifiers joined by "::", with an optional member: "ZURN::Builtin.ControlProtocol".
bool isQualifiedName(std::string_view text);
/// The text, with '_' in place of every character that identifiers can't contain.
std::string makeIdentifier(std::string_view text);

/// The dotted name of something inside the parent; either may be empty.
std::string childName(std::string_view parent, std::string_view name);
/// Whether a dotted instance name is the parent's or is below it. Every name is below the empty one.
bool isSameOrChildName(std::string_view name, std::string_view parent);

}  // namespace kt
