// Numbers and truth values read from text. Each rule stands here once; they differ in what they accept.
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

namespace kt {

/// A whole text that is a number in C notation: decimal, 0x hexadecimal or octal with a leading 0, with an
/// optional sign ("-1" has all bits set). Nothing when it is no number or has more than 64 bits.
std::optional<uint64_t> parseNumber(std::string_view text);

/// A whole text as a truth value or an integer in C notation. Nothing when it is neither, or doesn't fit; an
/// empty text is 0.
template <std::integral T>
std::optional<T> parseAs(std::string_view text);

/// The number at the start of a text in C notation; 0 when there is none. What follows it is ignored.
uint64_t leadingNumber(std::string_view text);

/// A number as users write it on the command line: also binary with 0b, and decimal with one of the suffixes
/// k, m, g, t, p for powers of 1024. `end` receives the place of the first character that isn't part of it,
/// as a digit or suffix for which 64 bits are too few.
int64_t parseInteger(std::string_view text, size_t* end = nullptr, int base = 0);

/// "1", "t", "y", "yes", "on", "true" in any case, and their opposites; anything else is an error and false.
bool stringToBool(std::string_view text, bool* error = nullptr);

/// An environment variable as a number by the rule of `leadingNumber`; the default when it isn't set.
uint64_t environmentNumber(const char* name, uint64_t otherwise = 0);

/// "key=value" without the blanks around its parts; nothing when one of them is missing.
struct KeyValue {
  std::string_view key;
  std::string_view value;
};
std::optional<KeyValue> parseKeyValue(std::string_view text);

template <std::integral T>
std::optional<T> parseAs(std::string_view text) {
  if constexpr (std::is_same_v<T, bool>) {
    bool isWrong = false;
    const bool value = stringToBool(text, &isWrong);
    return isWrong ? std::nullopt : std::optional(value);
  } else {
    const auto number = text.empty() ? std::optional<uint64_t>(0) : parseNumber(text);
    if (!number) return {};
    // -1 and its 64 bits are the same number.
    const bool fits =
        std::is_signed_v<T> ? std::in_range<T>(static_cast<int64_t>(*number)) : std::in_range<T>(*number);
    return fits ? std::optional(static_cast<T>(*number)) : std::nullopt;
  }
}

}  // namespace kt
