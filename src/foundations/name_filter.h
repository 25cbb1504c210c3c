// For programs that embed the platform: selects the parameters that their users can set.
//
//   kt::GlobalSystemAttributes filter;  // before the platform is made
//   filter.addExclusion("*");
//   filter.addInclusion("cpu0.*");
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace kt {

/// Filters names in the whole process, as long as it exists. The last rule that matches decides; a name that
/// no rule matches passes. Patterns are those of GlobStyleMatch; an invalid one is reported and ignored.
class GlobalSystemAttributes {
 public:
  GlobalSystemAttributes();
  ~GlobalSystemAttributes();
  GlobalSystemAttributes(const GlobalSystemAttributes&) = delete;

  void addExclusion(const std::string& pattern) { add(pattern, false); }
  void addInclusion(const std::string& pattern) { add(pattern, true); }
  bool isIncluded(std::string_view name);

  /// Whether there is no filter, or one that includes the name.
  static bool pass(std::string_view name);

 private:
  struct Rule {
    std::string pattern;
    bool isIncluded;
  };
  void add(const std::string& pattern, bool isIncluded) {
    if (!pattern.empty()) rules_.push_back({pattern, isIncluded});
  }

  std::vector<Rule> rules_;
};

}  // namespace kt
