#include "debug/sorel/parameter_text.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <charconv>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace sorel {

namespace {

void multiplyAdd(Words& words, uint64_t factor, uint64_t carry) {
  for (uint64_t& word : words) {
    const auto product = static_cast<unsigned __int128>(word) * factor + carry;
    word = static_cast<uint64_t>(product);
    carry = static_cast<uint64_t>(product >> 64);
  }
  if (carry != 0) words.push_back(carry);
}

void negate(Words& words) {
  if (words.back() >> 63) words.push_back(0);  // room for the sign
  bool carry = true;
  for (uint64_t& word : words) {
    word = ~word + carry;
    carry = carry && word == 0;
  }
}

}  // namespace

std::optional<Words> parseWideInteger(std::string_view text, bool unsignedOnly) {
  text = kt::trim(text);
  const bool negative = text.starts_with('-');
  if (negative && unsignedOnly) return std::nullopt;
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  int base = text.starts_with('0') ? 8 : 10;
  if (text.size() > 1 && base == 8) {
    const char mark = static_cast<char>(std::tolower(static_cast<unsigned char>(text[1])));
    if (mark == 'x' || mark == 'b') {
      base = mark == 'x' ? 16 : 2;
      text.remove_prefix(2);
    }
  }
  Words words{0};
  size_t digits = 0;
  for (int digit; digits < text.size(); ++digits) {
    const char* const at = text.data() + digits;
    if (std::from_chars(at, at + 1, digit, base).ec != std::errc()) break;
    multiplyAdd(words, base, digit);
  }
  text.remove_prefix(digits);
  constexpr std::string_view kPowers = "kmgtp";
  if (base == 10 && digits > 0 && !text.empty()) {
    const size_t power = kPowers.find(static_cast<char>(std::tolower(static_cast<unsigned char>(text[0]))));
    if (power != std::string_view::npos) {
      multiplyAdd(words, uint64_t{1} << 10 * (power + 1), 0);
      text.remove_prefix(1);
    }
  }
  if (!text.empty()) return std::nullopt;
  if (negative && words != Words{0}) negate(words);
  return words;
}

std::optional<SorelValue> parameterValueFromText(std::string_view text, const ResourceInfo& parameter) {
  const auto element = std::ranges::find(parameter.enums, text, &EnumElementInfo::symbol);
  if (element != parameter.enums.end()) {
    const SorelValue& value = element->value;
    switch (value.type()) {
      case SorelValue::Type::NumberU64:
        return SorelValue(Words{value.toU64()});
      case SorelValue::Type::NumberS64:
        return SorelValue(Words{static_cast<uint64_t>(value.toS64())});
      case SorelValue::Type::String:
      case SorelValue::Type::Array:
        return value;
      default:
        return std::nullopt;
    }
  }
  if (parameter.isString()) return SorelValue(text);
  if (parameter.type == "numericFp") {
    const std::string copy(text);
    char* end = nullptr;
    const double number = kt::parseReal(copy.c_str(), &end);
    if (end != copy.c_str() + copy.size()) return std::nullopt;
    return SorelValue(Words{std::bit_cast<uint64_t>(number)});
  }
  const auto words = parseWideInteger(text, parameter.type != "numericSigned");
  return words ? std::optional(SorelValue(*words)) : std::nullopt;
}

std::string defaultTextOf(const ResourceInfo& parameter) {
  const ParameterInfo info = parameter.parameterInfo.value_or(ParameterInfo{});
  if (parameter.isString()) return info.defaultString;
  Words words = info.defaultData;
  words.resize(std::max<size_t>(1, parameter.wordCount()));
  for (const EnumElementInfo& element : parameter.enums)
    if (parameterValueFromText(element.symbol, parameter) == SorelValue(words)) return element.symbol;
  if (parameter.type == "numericFp") {
    char text[32];
    return {text, std::to_chars(text, std::end(text), std::bit_cast<double>(words[0])).ptr};
  }
  if (words.size() == 1)
    return parameter.type == "numericSigned" ? std::to_string(static_cast<int64_t>(words[0]))
                                             : std::to_string(words[0]);
  std::string text = "0x";
  for (size_t i = words.size(); i-- > 0;)
    text += kt::formatText("%016llx", static_cast<unsigned long long>(words[i]));
  return text;
}

}  // namespace sorel
