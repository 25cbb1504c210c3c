// For authors of components: bit fields and trees of calls in their settings, as "a[3:0]=b[7:4], c=d" and
// "tool(no_wrap, level(2))".
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace kt {

/// "name", "name[msb]" or "name[msb:lsb]"; the parts are texts, and may be expressions with brackets of their
/// own. What isn't there is empty.
struct FieldSpec {
  std::string field;
  std::string msb;
  std::string lsb;
};
struct FieldAssignment {
  FieldSpec left;
  FieldSpec right;
};

/// Reads assignments that are separated by commas. False when there is an error, which `errors` then shows
/// with a mark below its place.
bool parseFieldAssignments(std::string_view text, std::vector<FieldAssignment>& assignments,
                           std::ostream& errors);
std::ostream& operator<<(std::ostream& out, const FieldSpec& spec);
std::ostream& operator<<(std::ostream& out, const FieldAssignment& assignment);

/// A call whose arguments are calls, too. A plain name has none.
struct CallNode {
  std::string name;
  std::vector<CallNode> arguments;
};

/// The calls of a text, separated by commas. Throws a std::runtime_error when the parentheses don't match.
std::vector<CallNode> parseCallTree(std::string_view text);
std::ostream& operator<<(std::ostream& out, const CallNode& node);

}  // namespace kt
