#include "foundations/text.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace kt {
namespace {

// Names, options and protocols are ASCII; the user's locale must not change how they are read.
constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr char lower(char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; }
constexpr bool isName(char c) { return isLetter(c) || isDigit(c) || c == '_'; }

}  // namespace

std::string formatText(const char* format, va_list arguments) {
  va_list again;
  va_copy(again, arguments);
  std::string text(std::max(0, std::vsnprintf(nullptr, 0, format, arguments)), '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  return text;
}

std::string formatText(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = formatText(format, arguments);
  va_end(arguments);
  return text;
}

std::string_view trim(std::string_view text) {
  const size_t first = text.find_first_not_of(kWhiteSpace);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kWhiteSpace) + 1 - first);
}

size_t skipBlanks(std::string_view text, size_t place) {
  return std::min(text.find_first_not_of(" \t\n", place), text.size());
}

bool equalsIgnoreCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lower, lower);
}

std::string replaceAll(std::string_view text, std::string_view from, std::string_view to) {
  if (from.empty()) return std::string(text);
  std::string result;
  size_t place = 0;
  for (size_t found; (found = text.find(from, place)) != std::string_view::npos;
       place = found + from.size()) {
    result.append(text, place, found - place).append(to);
  }
  return result.append(text, place);
}

std::vector<std::string_view> split(std::string_view text, char separator, size_t limit) {
  std::vector<std::string_view> pieces;
  if (text.empty()) return pieces;
  for (size_t end; pieces.size() < limit && (end = text.find(separator)) != std::string_view::npos;) {
    pieces.push_back(text.substr(0, end));
    text.remove_prefix(end + 1);
  }
  pieces.push_back(text);
  return pieces;
}

std::vector<std::string_view> splitQuoted(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  if (text.empty()) return pieces;
  char open = 0;
  size_t start = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (open) {
      if (text[i] == '\\')
        ++i;
      else if (text[i] == open)
        open = 0;
    } else if (text[i] == '"' || text[i] == '\'') {
      open = text[i];
    } else if (text[i] == separator) {
      pieces.push_back(unquote(trim(text.substr(start, i - start))));
      start = i + 1;
    }
  }
  pieces.push_back(unquote(trim(text.substr(start))));
  return pieces;
}

std::string_view unquote(std::string_view text) {
  const bool quoted =
      text.size() >= 2 && text.front() == text.back() && (text.front() == '"' || text.front() == '\'');
  return quoted ? text.substr(1, text.size() - 2) : text;
}

std::string quote(std::string_view text) {
  constexpr std::string_view kSpecial = "\a\b\t\n\v\f\r\"\\", kLetters = "abtnvfr\"\\";
  std::string result = "\"";
  for (const char c : text) {
    if (const size_t special = kSpecial.find(c); special != std::string_view::npos) {
      result.append({'\\', kLetters[special]});
    } else if (c >= 32 && c <= 126) {
      result += c;
    } else {
      result += formatText("\\%03o", static_cast<unsigned char>(c));
    }
  }
  return result += '"';
}

bool isIdentifier(std::string_view text) {
  return !text.empty() && !isDigit(text[0]) && std::ranges::all_of(text, isName);
}

bool isQualifiedName(std::string_view text) {
  const size_t dot = text.rfind('.');
  if (dot != text.npos && !isIdentifier(text.substr(dot + 1))) return false;
  text = text.substr(0, dot);
  for (size_t end; (end = text.find("::")) != text.npos; text.remove_prefix(end + 2)) {
    if (!isIdentifier(text.substr(0, end))) return false;
  }
  return isIdentifier(text);
}

std::string makeIdentifier(std::string_view text) {
  std::string result(text.empty() || isDigit(text[0]) ? "_" : "");
  for (const char c : text) result += isName(c) ? c : '_';
  return result;
}

std::string childName(std::string_view parent, std::string_view name) {
  std::string path(parent);
  if (!parent.empty() && !name.empty()) path += '.';
  return path.append(name);
}

bool isSameOrChildName(std::string_view name, std::string_view parent) {
  if (parent.empty() || name == parent) return true;
  return name.starts_with(parent) && name[parent.size()] == '.';
}

}  // namespace kt
