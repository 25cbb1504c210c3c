// The parameters of the platform, as users set and list them before and during a run.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "components/component_type.h"
#include "runtime/debug_targets.h"

namespace scx {

/// Parameters are named "instance.parameter", with or without the platform's name. Once the platform has been
/// reset, its components hold the run-time parameters. All others only matter while it is built.
class PlatformParameters {
 public:
  /// `instances` must exist as long as this object.
  PlatformParameters(std::string platformName, const std::vector<kt::DescribedInstance>& instances,
                     const DebugTargets& targets);

  /// Returns false if there is no such parameter, or if it refuses the value. Reports the reason.
  bool set(const std::string& name, const std::string& value);
  bool get(const std::string& name, std::string& value) const;

  std::vector<eslapi::KUMOParameterInfo_t> list() const;
  std::map<std::string, std::string> values() const;

  /// What users have set. The platform is built with these values.
  const kt::Params& userValues() const { return userValues_; }
  void platformIsReset() { isReset_ = true; }

 private:
  struct Found {
    std::string name;  // without the platform's
    const kt::ParameterInfo* info;
  };
  std::optional<Found> find(std::string_view name) const;
  /// All that users may see, by name.
  std::map<std::string, const kt::ParameterInfo*> infos() const;
  bool isInComponent(const kt::ParameterInfo& info) const {
    return isReset_ && info.change == kt::Change::AtRunTime;
  }
  /// The debug view of the instance that has the parameter. If it has none, warns and returns null.
  eslapi::KUMO* debugViewOf(const std::string& name) const;

  const std::string platformName_;
  const std::vector<kt::DescribedInstance>& instances_;
  const DebugTargets& targets_;
  kt::Params userValues_;
  bool isReset_ = false;
};

}  // namespace scx
