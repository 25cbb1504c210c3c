#include "foundations/escapes.h"

#include <algorithm>
#include <cctype>

#include "foundations/text.h"

namespace kt {

namespace {

// Control characters, and at the same positions the letters that stand for them. escape() writes the last
// one, a form feed, as a number.
constexpr std::string_view kControls = "\a\b\t\n\v\r\f", kLetters = "abtnvrf";

bool isHexDigit(char character) { return std::isxdigit(static_cast<unsigned char>(character)); }

/// Removes a number of at most `digits` digits from the start of the text, and returns it.
char takeByte(std::string_view& text, int base, size_t digits) {
  unsigned value = 0;
  for (; digits > 0 && !text.empty(); --digits, text.remove_prefix(1)) {
    const char digit = text[0];
    if (!(base == 16 ? isHexDigit(digit) : digit >= '0' && digit <= '7')) break;
    value = value * base + (digit <= '9' ? digit - '0' : (digit | 0x20) - 'a' + 10);
  }
  return static_cast<char>(value);
}

}  // namespace

std::string escape(std::string_view text, bool isStrict) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    const char character = text[i], next = i + 1 < text.size() ? text[i + 1] : '\0';
    const auto byte = static_cast<unsigned char>(character);
    const size_t control = kControls.substr(0, kControls.size() - 1).find(character);
    const bool isMisread = isStrict && (character == '@' || (character == '?' && next == '?'));
    if (control != std::string_view::npos) {
      result += {'\\', kLetters[control]};
    } else if (character == '"') {
      result += "\\042";
    } else if (character == '\'' || character == '\\') {
      result += {'\\', character};
    } else if (!std::isprint(byte) || isMisread) {
      result += formatText(isHexDigit(next) ? "\\%03o" : "\\x%02x", byte);
    } else {
      result += character;
    }
  }
  return result;
}

std::string unescape(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    const char character = text[0];
    text.remove_prefix(1);
    if (character != '\\') {
      result += character;
    } else if (!text.empty() && text[0] >= '0' && text[0] <= '7') {
      result += takeByte(text, 8, 3);
    } else if (!text.empty()) {
      const char escaped = text[0];
      text.remove_prefix(1);
      const size_t control = kLetters.find(escaped);
      result += escaped == 'x'                      ? takeByte(text, 16, 2)
                : control != std::string_view::npos ? kControls[control]
                                                    : escaped;
    }
  }
  return result;
}

std::string quoteIfNeeded(std::string_view text) {
  if (isIdentifier(text)) return std::string(text);
  return "\"" + replaceAll(replaceAll(text, "\\", "\\\\"), "\"", "\\\"") + "\"";
}

void appendUtf8(std::string& text, uint32_t character) {
  if (character >= 0xD800 && character < 0xE000) character = 0xFFFD;  // half of a surrogate pair
  if (character < 0x80) {
    text += static_cast<char>(character);
    return;
  }
  const int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  text += static_cast<char>(0xFF00 >> (more + 1) | character >> 6 * more);
  for (int i = more - 1; i >= 0; --i) text += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

std::string_view commonPrefix(std::string_view a, std::string_view b) {
  return a.substr(0, std::ranges::mismatch(a, b).in1 - a.begin());
}

std::string_view commonSuffix(std::string_view a, std::string_view b) {
  const auto end = std::mismatch(a.rbegin(), a.rend(), b.rbegin(), b.rend()).first;
  return a.substr(a.size() - (end - a.rbegin()));
}

std::string_view baseName(std::string_view path) {
  const size_t slash = path.rfind('/');
  return path.substr((slash == path.npos ? path.rfind('\\') : slash) + 1);
}

}  // namespace kt
