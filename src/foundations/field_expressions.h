// For authors of components: reads bit fields and trees of calls in their settings, such as "a[3:0]=b[7:4],
// c=d" and "tool(no_wrap, level(2))".
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace kt {

/// "name", "name[msb]" or "name[msb:lsb]"; the parts are texts, and may be expressions with brackets of their
/// own. Missing parts are empty.
struct FieldSpec {
  std::string field;
  std::string msb;
  std::string lsb;
};
struct FieldAssignment {
  FieldSpec left;
  FieldSpec right;
};

/// Reads assignments that are separated by commas. Returns false if there is an error; `errors` then shows
/// the text with a mark below the error.
bool parseFieldAssignments(std::string_view text, std::vector<FieldAssignment>& assignments,
                           std::ostream& errors);
std::ostream& operator<<(std::ostream& out, const FieldSpec& spec);
std::ostream& operator<<(std::ostream& out, const FieldAssignment& assignment);

/// A call whose arguments are calls, too. A plain name is a call without arguments.
struct CallNode {
  std::string name;
  std::vector<CallNode> arguments;
};

/// The calls of a text, separated by commas. Throws a std::runtime_error if the parentheses don't match.
std::vector<CallNode> parseCallTree(std::string_view text);
std::ostream& operator<<(std::ostream& out, const CallNode& node);

}  // namespace kt
