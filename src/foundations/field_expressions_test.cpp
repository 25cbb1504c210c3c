#include "foundations/field_expressions.h"

#include <gtest/gtest.h>

#include <sstream>

namespace kt {
namespace {

TEST(FieldExpressions, AreReadAndErrorsAreMarked) {
  const std::pair<const char*, const char*> cases[] = {
      {"a[3:0]=b[7:4], c=d", "a[3:0]=b[7:4];c=d;"},
      {"reg [ 3 ] = a[f(x[1]):0]", "reg[3]=a[f(x[1]):0];"},
      {"reg[3", "Expected ']':-\n    reg[3\n         ^-- HERE\n"},
      {"[3:0]=a", "Expected a field name:-\n    [3:0]=a\n    ^-- HERE\n"},
      {"a=reg[]", "Field's MSB expression should be non-zero in length:-\n    a=reg[]\n          ^-- HERE\n"},
      {"reg[3:]=a",
       "Field's LSB expression should be non-zero in length:-\n    reg[3:]=a\n          ^-- HERE\n"},
      {"a[3:0]", "Expected '=' but found end of string!:-\n    a[3:0]\n          ^-- HERE\n"},
      {"a b", "Expected '=':-\n    a b\n      ^-- HERE\n"}};
  for (const auto& [text, expected] : cases) {
    std::vector<FieldAssignment> assignments;
    std::ostringstream out;
    if (parseFieldAssignments(text, assignments, out))
      for (const auto& assignment : assignments) out << assignment << ";";
    EXPECT_EQ(out.str(), expected);
  }
}

TEST(CallTrees, AreReadOrRefused) {
  const std::pair<const char*, const char*> cases[] = {
      {"tool(no_wrap, level( 2 )) , x", "tool(no_wrap, level(2));x;"},
      {" ", ""},
      {"a(b", "Expected ')'"},
      {"a)", "Unexpected ')'"},
      {"(a)", "Expected a name"},
      {"a(b) c", "Expected ','"}};
  for (const auto& [text, expected] : cases) {
    std::ostringstream out;
    try {
      for (const CallNode& call : parseCallTree(text)) out << call << ";";
      EXPECT_EQ(out.str(), expected);
    } catch (const std::runtime_error& error) {
      EXPECT_TRUE(std::string_view(error.what()).starts_with(expected)) << error.what();
    }
  }
}

}  // namespace
}  // namespace kt
