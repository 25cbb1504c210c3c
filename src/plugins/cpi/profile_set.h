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
  /// Adds what a file says to what there is. The first fault ends it and is reported; what came before stays.
  bool Build(const CPIPerClassDatabase& database);

  /// That of a type of processor; the generic one when it has none of its own. Profiles keep their places.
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
