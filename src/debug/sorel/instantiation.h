// The parameters with which a client creates a plug-in, checked against their descriptions and completed.
//
//   InstantiationResult result;
//   const InstantiationContext context(result, parameters, given, instanceName);
//   if (result.success) speed = context.get("speed").toU64();
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "debug/sorel/services/resources.h"

namespace sorel {

/// A value that a client gives: a text, or the words of a number.
struct InstantiationParameterValue {
  std::string name;
  SorelValue value;

  static auto fields() {
    using R = InstantiationParameterValue;
    return kt::listOf(required("name", &R::name), required("value", &R::value));
  }
};

struct InstantiationMessage {
  std::string code;
  std::string message;
  std::string parameterName;
  std::string severity;  // "error" or "warning"

  static auto fields() {
    using R = InstantiationMessage;
    return kt::listOf(written("code", &R::code), required("message", &R::message),
                      optional("parameterName", &R::parameterName), written("severity", &R::severity));
  }
};

/// The result of "plugin_instantiate".
struct InstantiationResult {
  bool success = true;
  std::vector<InstantiationMessage> errors;  // and warnings

  static auto fields() {
    using R = InstantiationResult;
    return kt::listOf(required("success", &R::success), required("errors", &R::errors));
  }
};

class InstantiationContext {
 public:
  /// Errors in the values are added to the result, which must outlive the context. Parameters without a value
  /// get their default.
  InstantiationContext(InstantiationResult& result, const std::vector<ResourceInfo>& parameters,
                       const std::vector<InstantiationParameterValue>& given, std::string name);

  const std::string& name() const { return name_; }
  /// An unsigned, signed or real number, a text, or the words of a wider number, depending on the type.
  const SorelValue& get(std::string_view parameter) const;
  Words getWords(std::string_view parameter) const;

  // For errors that only the plug-in itself can find.
  void error(std::string code, std::string message, std::string parameter = {});
  void warning(std::string code, std::string message, std::string parameter = {});

  /// The context of a part of the plug-in. It has the parameters whose names start with its name and a dot.
  InstantiationContext& createChild(const std::string& name);

 private:
  InstantiationContext(InstantiationResult& result, std::string name)
      : result_(result), name_(std::move(name)) {}
  void take(const ResourceInfo& parameter, const SorelValue& value);
  void takeNumber(const ResourceInfo& parameter, const Words& words);
  void takeDefault(const ResourceInfo& parameter);

  InstantiationResult& result_;
  const std::string name_;
  SorelValueMap values_;
  std::vector<std::unique_ptr<InstantiationContext>> children_;
};

}  // namespace sorel
