#include "debug/sorel/errors.h"

#include <array>

#include "debug/sorel/json_text.h"
#include "framework/node.h"
#include "framework/text.h"

namespace sorel {

std::string_view errorCodeName(int32_t code) {
  switch (code) {
#define X(name, ...) \
  case name:         \
    return #name;
    SOREL_OTHER_ERRORS(X)
    SOREL_FUNCTION_ERRORS(X)
#undef X
    default:
      return "(unknown error code)";
  }
}

std::string errorCodeText(int32_t code) {
  std::string_view name = errorCodeName(code);
  if (name.front() != '(') return std::string(name);
  return kt::formatText("(unknown error code %s0x%04llx)", code < 0 ? "-" : "",
                        std::abs(static_cast<long long>(code)));
}

void SorelErrorException::setName(std::string_view name) { data_ = "{name:" + jsonQuote(name) + "}"; }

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
