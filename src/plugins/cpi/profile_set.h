// The profiles that a file describes, and which of them a core gets.
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "plugins/cpi/class_database.h"
#include "plugins/cpi/profile.h"

namespace CPIPerClass {

class ProfileSet {
 public:
  /// Adds the contents of a file. Stops at the first error, which is reported; what was added before stays.
  bool Build(const CPIPerClassDatabase& database);

  /// The profile of a type of processor, or the generic one if it has none of its own. References stay valid.
  const CorePerformanceProfile& FindProfile(std::string_view cpuType) const;
  /// The type to which the file maps an instance, or null.
  const CpuMapping* MatchCpuMapping(std::string_view instance) const;

 private:
  CorePerformanceProfile& FindOrCreateProfile(const std::string& cpuType);
  template <class Change>
  void forEach(const std::string& cpuType, Change change);
  bool check(const CPIPerClassDatabase& database) const;

  CorePerformanceProfile generic_{"Default ZURN Core"};
  std::deque<CorePerformanceProfile> profiles_;
  std::vector<CpuMapping> cpuMappings_;
};

}  // namespace CPIPerClass
