#include "debug/sorel/errors.h"

#include <algorithm>
#include <vector>

#include "debug/sorel/json_text.h"
#include "foundations/text.h"
#include "framework/node.h"

namespace sorel {

#define TEXT_OF(...) #__VA_ARGS__
#define TEXT(list) TEXT_OF(list)  // expands the macro first
#define NAMED(code) \
  { code, #code }

std::string_view errorCodeName(int32_t code) {
  constexpr std::string_view functionErrors = TEXT(SOREL_FUNCTION_ERRORS);
  static const std::vector<std::string_view> names = kt::split(functionErrors, ',');
  constexpr std::pair<int32_t, std::string_view> others[] = {NAMED(E_ok),
                                                             NAMED(E_no_response_yet),
                                                             NAMED(E_internal_error),
                                                             NAMED(E_type_mismatch),
                                                             NAMED(E_unknown_member),
                                                             NAMED(E_json_parse_error),
                                                             NAMED(E_invalid_numeric_value),
                                                             NAMED(E_internal),
                                                             NAMED(E_internal_max),
                                                             NAMED(E_u64json_encoding_error),
                                                             NAMED(E_malformatted_request),
                                                             NAMED(E_malformatted_response)};
  const int64_t index = int64_t{code} - E_before_function_errors - 1;
  if (index >= 0 && index < std::ssize(names)) return kt::trim(names[index]);
  const auto* const other = std::ranges::find(others, code, &std::pair<int32_t, std::string_view>::first);
  return other == std::end(others) ? "(unknown error code)" : other->second;
}

std::string errorCodeText(int32_t code) {
  std::string_view name = errorCodeName(code);
  if (name.front() != '(') return std::string(name);
  return kt::formatText("(unknown error code %s0x%04llx)", code < 0 ? "-" : "",
                        std::abs(static_cast<long long>(code)));
}

void SorelErrorException::setName(std::string_view name) { data_ = "{name:" + jsonQuote(name) + "}"; }

void SorelErrorException::setReason(std::string_view reason) { data_ = "{reason:" + jsonQuote(reason) + "}"; }

std::string SorelErrorException::getClassName() const {
  std::string name = kt::typeName(typeid(*this));
  return name.substr(name.rfind(':') + 1);
}

const char* SorelErrorException::what() const noexcept {
  description_ = getClassName() + "(errorCode=" + errorCodeText(code_);
  if (!message_.empty()) description_ += ", message=" + message_;
  if (!data_.empty()) description_ += ", data=" + data_;
  description_ += ")";
  return description_.c_str();
}

SorelErrorTypeMismatch::SorelErrorTypeMismatch(std::string message, std::string_view name)
    : SorelErrorException(E_type_mismatch, std::move(message)) {
  setName(name);
}

SorelErrorUnknownMember::SorelErrorUnknownMember(std::string_view name)
    : SorelErrorException(E_unknown_member, "Unknown object member.") {
  setName(name);
}

}  // namespace sorel
