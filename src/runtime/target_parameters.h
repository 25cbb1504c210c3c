// The parameters of targets that don't belong to the platform.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "runtime/debug_targets.h"

namespace scx {

/// Reads a parameter from the target that holds it. If that fails, reports it and returns false.
bool readParameter(eslapi::KUMO& target, const kt::ParameterInfo& info, const std::string& fullName,
                   std::string& text);

/// The targets hold the values. A full name is "target.parameter". Failures are reported.
class TargetParameters {
 public:
  explicit TargetParameters(const DebugTargets& targets) : targets_(targets) {}

  /// Returns whether the target accepted the value, or nothing if there is no such parameter. Once the
  /// platform has been reset, only run-time parameters can change.
  std::optional<bool> set(const std::string& name, const std::string& text, bool isReset);
  bool get(const std::string& name, std::string& text) const;
  std::vector<eslapi::KUMOParameterInfo_t> list() const;
  std::map<std::string, std::string> values() const;

 private:
  const DebugTargets& targets_;
};

}  // namespace scx
