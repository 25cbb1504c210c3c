#include "foundations/numbers.h"

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <initializer_list>
#include <string>

#include "foundations/text.h"

namespace kt {

std::optional<uint64_t> parseNumber(std::string_view text) {
  const std::string number(text);  // the C library needs a zero at the end
  char* end = nullptr;
  errno = 0;
  const uint64_t value = std::strtoull(number.c_str(), &end, 0);
  if (number.empty() || end != number.c_str() + number.size() || errno == ERANGE) return {};
  return value;
}

uint64_t leadingNumber(std::string_view text) { return std::strtoull(std::string(text).c_str(), nullptr, 0); }

double parseReal(const char* text, char** end) {
  static const locale_t neutral = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(text, end, neutral);
}

int64_t parseInteger(std::string_view text, size_t* end, int base) {
  const auto at = [&](size_t i) -> int {  // in lower case
    if (i >= text.size()) return 0;
    return text[i] >= 'A' && text[i] <= 'Z' ? text[i] - 'A' + 'a' : text[i];
  };
  size_t i = std::min(text.find_first_not_of(kWhiteSpace), text.size());
  const bool negative = i < text.size() && text[i] == '-';
  if (negative || (i < text.size() && text[i] == '+')) ++i;
  const int prefixBase = at(i) != '0' ? 0 : at(i + 1) == 'x' ? 16 : at(i + 1) == 'b' ? 2 : 0;
  if (base == 0) base = prefixBase ? prefixBase : at(i) == '0' ? 8 : 10;
  if (base == prefixBase) i += 2;

  uint64_t value = 0;
  const size_t first = i;
  for (;; ++i) {
    const int c = at(i);
    const int digit = c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'z' ? c - 'a' + 10 : base;
    if (digit >= base || value > (~uint64_t{0} - digit) / base) break;
    value = value * base + digit;
  }
  if (base == 10 && i > first && at(i)) {
    const size_t power = std::string_view("kmgtp").find(at(i)) + 1;  // 0 for other characters
    if (power > 0 && value <= ~uint64_t{0} >> 10 * power) {
      value <<= 10 * power;
      ++i;
    }
  }
  if (end) *end = i;
  return static_cast<int64_t>(negative ? 0 - value : value);
}

bool stringToBool(std::string_view text, bool* error) {
  const auto isOneOf = [&](std::initializer_list<std::string_view> words) {
    for (const std::string_view word : words) {
      if (equalsIgnoreCase(text, word)) return true;
    }
    return false;
  };
  const bool value = isOneOf({"1", "t", "y", "yes", "on", "true"});
  if (error) *error = !value && !isOneOf({"0", "f", "n", "no", "off", "false"});
  return value;
}

uint64_t environmentNumber(const char* name, uint64_t otherwise) {
  const char* text = std::getenv(name);
  return text ? leadingNumber(text) : otherwise;
}

std::optional<KeyValue> parseKeyValue(std::string_view text) {
  const size_t equals = text.find('=');
  if (equals == std::string_view::npos) return {};
  const KeyValue result{trim(text.substr(0, equals)), trim(text.substr(equals + 1))};
  if (result.key.empty() || result.value.empty()) return {};
  return result;
}

}  // namespace kt
