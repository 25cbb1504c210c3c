// Descriptions of functions for clients: arguments, errors and results.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "debug/sorel/u64json.h"

namespace sorel {

/// One named value of an enumeration.
struct EnumElementInfo {
  SorelValue value;
  std::string symbol;
  std::string description;

  static auto fields() {
    using R = EnumElementInfo;
    return kt::listOf(required("value", &R::value), optional("symbol", &R::symbol),
                      optional("description", &R::description));
  }
};

/// An argument, a result, an option or an attribute.
struct ValueInfo {
  std::string type;
  std::string description;
  std::vector<EnumElementInfo> enums;
  bool isOptional = false;
  std::optional<SorelValue> defval;

  static auto fields() {
    using R = ValueInfo;
    return kt::listOf(required("type", &R::type), optional("description", &R::description),
                      optional("enums", &R::enums), optional("optional", &R::isOptional),
                      optional("defval", &R::defval));
  }
};

struct FunctionInfo {
  std::string description;
  std::map<std::string, ValueInfo, std::less<>> args;
  std::vector<std::string> errors;
  ValueInfo retval;

  static auto fields() {
    using R = FunctionInfo;
    return kt::listOf(required("description", &R::description), required("args", &R::args),
                      written("errors", &R::errors), required("retval", &R::retval));
  }
};

/// The description of one of Sorel's own functions; empty for other names.
FunctionInfo standardFunctionInfo(std::string_view name);

}  // namespace sorel
