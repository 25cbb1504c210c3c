// The parameters of the platform, as users set and list them before and during a run.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "components/component_type.h"
#include "runtime/debug_targets.h"

namespace scx {

/// Parameters are named "instance.parameter", with or without the platform's name. Once the platform has been
/// reset, run-time parameters live in the components; all others are what the platform was built from.
class PlatformParameters {
 public:
  /// The instances must live as long as this does.
  PlatformParameters(std::string platformName, const std::vector<kt::DescribedInstance>& instances,
                     const DebugTargets& targets);

  /// False when there is no such parameter, or when it refuses the value; the reason is reported.
  bool set(const std::string& name, const std::string& value);
  bool get(const std::string& name, std::string& value) const;

  std::vector<eslapi::KUMOParameterInfo_t> list() const;
  std::map<std::string, std::string> values() const;

  /// What users have set, for the platform to be built from.
  const kt::Params& given() const { return given_; }
  void platformIsReset() { isReset_ = true; }

 private:
  using Infos = std::map<std::string, const kt::ParameterInfo*, std::less<>>;

  Infos::const_iterator find(std::string_view name) const;
  bool isLive(const kt::ParameterInfo& info) const {
    return isReset_ && info.change == kt::Change::AtRunTime;
  }
  /// The debug view of the instance that has the parameter; a missing one is reported.
  eslapi::KUMO* debugViewOf(const std::string& name) const;
  bool getLive(const std::string& name, const kt::ParameterInfo& info, std::string& value) const;

  const std::string platformName_;
  const DebugTargets& targets_;
  Infos infos_;
  kt::Params given_;
  bool isReset_ = false;
};

}  // namespace scx
