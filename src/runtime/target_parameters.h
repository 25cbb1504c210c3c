// The parameters of targets that don't belong to the platform.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "runtime/debug_targets.h"

namespace scx {

/// They live in the targets. A name is the target's, a dot and the parameter's own. Failures are reported.
class TargetParameters {
 public:
  explicit TargetParameters(const DebugTargets& targets) : targets_(targets) {}

  /// Whether the target took the value; nothing when there is no such parameter. Once the platform has been
  /// reset, only run-time parameters can change.
  std::optional<bool> set(const std::string& name, const std::string& text, bool isReset);
  bool get(const std::string& name, std::string& text) const;
  std::vector<eslapi::KUMOParameterInfo_t> list() const;
  std::map<std::string, std::string> values() const;

 private:
  const DebugTargets& targets_;
};

}  // namespace scx
