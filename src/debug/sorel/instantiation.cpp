#include "debug/sorel/instantiation.h"

#include <algorithm>
#include <bit>

#include "foundations/text.h"

namespace sorel {

namespace {

constexpr const char *kMismatch = "error_parameter_type_mismatch",
                     *kInvalid = "error_parameter_value_invalid";

bool isUnsigned(const ResourceInfo& parameter) {
  return parameter.type.empty() || parameter.type == "numeric";
}

/// The word that extends a number to more words.
uint64_t extensionOf(const Words& words, bool isSigned) { return isSigned && words.back() >> 63 ? kNone : 0; }

/// Whether a number is less than another one. Both can have any width.
bool isLess(const Words& a, const Words& b, bool isSigned) {
  const auto wordOf = [isSigned](const Words& words, size_t i) {
    return i < words.size() ? words[i] : extensionOf(words, isSigned);
  };
  const bool negative = extensionOf(a, isSigned) != 0;
  if (negative != (extensionOf(b, isSigned) != 0)) return negative;
  for (size_t i = std::max(a.size(), b.size()); i-- > 0;)
    if (wordOf(a, i) != wordOf(b, i)) return wordOf(a, i) < wordOf(b, i);
  return false;
}

/// The value of a number for messages; empty for numbers of more than one word.
std::string textOf(const ResourceInfo& parameter, const Words& words) {
  if (parameter.type == "numericFp")
    return kt::formatText("%.*g", parameter.bitWidth == 32 ? 7 : 16, std::bit_cast<double>(words[0]));
  if (parameter.wordCount() > 1) return "";
  if (!isUnsigned(parameter)) return std::to_string(static_cast<int64_t>(words[0]));
  const auto number = static_cast<unsigned long long>(words[0]);
  return kt::formatText("%llu (0x%llx)", number, number);
}

std::string complaintOf(const ResourceInfo& parameter, const Words& value, const char* relation,
                        const Words& limit) {
  const std::string text = textOf(parameter, value);
  return "Parameter value " + text + (text.empty() ? "" : " ") + "is " + relation + " permitted value" +
         (text.empty() ? "" : " ") + textOf(parameter, limit);
}

}  // namespace

InstantiationContext::InstantiationContext(InstantiationResult& result,
                                           const std::vector<ResourceInfo>& parameters,
                                           const std::vector<InstantiationParameterValue>& given,
                                           std::string name)
    : InstantiationContext(result, std::move(name)) {
  result.success = true;
  for (const auto& [name, value] : given) {
    const auto parameter = std::ranges::find(parameters, name, &ResourceInfo::name);
    if (parameter == parameters.end())
      error("error_unknown_parameter", "Cannot set unknown parameter \"" + name + "\"", name);
    else
      take(*parameter, value);
  }
  for (const ResourceInfo& parameter : parameters)
    if (!values_.contains(parameter.name)) takeDefault(parameter);
}

void InstantiationContext::take(const ResourceInfo& parameter, const SorelValue& value) {
  if (parameter.isString()) {
    if (value.type() != SorelValue::Type::String)
      return error(kMismatch, "Expected string value", parameter.name);
    values_[parameter.name] = value.toString();
    return;
  }
  Words words;
  if (value.type() == SorelValue::Type::Array) words = SorelU64JsonReader(value.words()).readU64Array();
  if (words.empty())
    return error(kMismatch, "Expected numeric value (encoded as array of NumberU64)", parameter.name);
  takeNumber(parameter, words);
}

/// A value beyond the limits is reported as an error, but stored nevertheless.
void InstantiationContext::takeNumber(const ResourceInfo& parameter, const Words& words) {
  const ParameterInfo limits = parameter.parameterInfo.value_or(ParameterInfo{});
  const bool isReal = parameter.type == "numericFp", isSigned = parameter.type == "numericSigned";
  const auto isBelow = [&](const Words& a, const Words& b) {
    return isReal ? std::bit_cast<double>(a[0]) < std::bit_cast<double>(b[0]) : isLess(a, b, isSigned);
  };
  if (!isReal && !isSigned && !isUnsigned(parameter)) return;
  if (isReal && words.size() > 1) error(kInvalid, "NumericFP values must be 32 or 64-bit", parameter.name);
  if (!limits.min.empty() && isBelow(words, limits.min))
    error(kInvalid, complaintOf(parameter, words, "less than the minimum", limits.min), parameter.name);
  if (!limits.max.empty() && isBelow(limits.max, words))
    error(kInvalid, complaintOf(parameter, words, "greater than the maximum", limits.max), parameter.name);

  SorelValue& value = values_[parameter.name];
  if (isReal)
    value = std::bit_cast<double>(words[0]);
  else if (parameter.wordCount() > 1)
    value = words;
  else if (isSigned)
    value = static_cast<int64_t>(words[0]);
  else
    value = words[0];
}

void InstantiationContext::takeDefault(const ResourceInfo& parameter) {
  const ParameterInfo info = parameter.parameterInfo.value_or(ParameterInfo{});
  if (parameter.isString()) {
    values_[parameter.name] = info.defaultString;
    return;
  }
  if (!isUnsigned(parameter) && parameter.type != "numericSigned" && parameter.type != "numericFp")
    return error(kInvalid, "Parameter has unrecognised type '" + parameter.type + "'", parameter.name);
  Words words = info.defaultData;
  words.resize(std::max<size_t>(1, parameter.wordCount()));
  ResourceInfo unlimited = parameter;  // defaults may be outside the limits
  unlimited.parameterInfo.reset();
  takeNumber(unlimited, words);
}

const SorelValue& InstantiationContext::get(std::string_view parameter) const {
  const auto value = values_.find(parameter);
  if (value == values_.end()) throw SorelInternalError("Instance tried to read invalid parameter");
  return value->second;
}

Words InstantiationContext::getWords(std::string_view parameter) const {
  return SorelU64JsonReader(get(parameter).words()).readU64Array();
}

void InstantiationContext::error(std::string code, std::string message, std::string parameter) {
  result_.errors.push_back({std::move(code), std::move(message), std::move(parameter), "error"});
  result_.success = false;
}

void InstantiationContext::warning(std::string code, std::string message, std::string parameter) {
  result_.errors.push_back({std::move(code), std::move(message), std::move(parameter), "warning"});
}

InstantiationContext& InstantiationContext::createChild(const std::string& name) {
  const std::string prefix = kt::childName(name_, name);
  auto& child = *children_.emplace_back(new InstantiationContext(result_, prefix));
  for (const auto& [parameter, value] : values_)
    if (parameter.starts_with(prefix + ".")) child.values_[parameter.substr(prefix.size() + 1)] = value;
  return child;
}

}  // namespace sorel
