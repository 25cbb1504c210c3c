// Reads numbers and truth values from text. The functions differ in what they accept.
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string_view>
#include <type_traits>
#include <utility>

namespace kt {

/// Reads a whole text as a number in C notation: decimal, hexadecimal with 0x, or octal with a leading 0. It
/// may have a sign: "-1" has all bits set. Returns nothing if it isn't a number or exceeds 64 bits.
std::optional<uint64_t> parseNumber(std::string_view text);

/// Reads a whole text as a truth value, or as an integer in C notation; for integers, an empty text is 0.
/// Returns nothing if the text isn't valid or the number doesn't fit.
template <std::integral T>
std::optional<T> parseAs(std::string_view text);

/// Reads the number in C notation at the start of a text, and ignores the rest. Returns 0 if there is none.
uint64_t leadingNumber(std::string_view text);

/// Reads a real number as strtod() does, but always with a decimal point: programs with a board inside may
/// have set the user's language.
double parseReal(const char* text, char** end);

/// Reads a number as users write it on the command line. Besides C notation, this can be binary with 0b, or
/// decimal with one of the suffixes k, m, g, t, p for powers of 1024. `end` gets the position after the
/// number, which ends before a digit or suffix that would exceed 64 bits.
int64_t parseInteger(std::string_view text, size_t* end = nullptr, int base = 0);

/// Accepts "1", "t", "y", "yes", "on", "true" and their opposites, in upper or lower case. Anything else is
/// an error, and returns false.
bool stringToBool(std::string_view text, bool* error = nullptr);

/// Reads an environment variable with `leadingNumber`. Returns `otherwise` if it isn't set.
uint64_t environmentNumber(const char* name, uint64_t otherwise = 0);

/// The parts of "key=value", without the blanks around them.
struct KeyValue {
  std::string_view key;
  std::string_view value;
};
/// Returns nothing if a part is missing.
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
    // Signed types take the 64 bits as a signed number: "-1" has all of them set.
    const bool fits =
        std::is_signed_v<T> ? std::in_range<T>(static_cast<int64_t>(*number)) : std::in_range<T>(*number);
    return fits ? std::optional(static_cast<T>(*number)) : std::nullopt;
  }
}

}  // namespace kt
