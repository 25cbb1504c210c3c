#include "foundations/call_list.h"

#include <gtest/gtest.h>

#include <sstream>

namespace kt {
namespace {

TEST(CallList, ReadsCallsAndMarksFaults) {
  const struct {
    const char* text;
    const char* read;  // names and arguments with their positions
    const char* fault;
  } cases[] = {
      {" \n", "", ""},
      {"map(a, b(c, d)), x( y )", "map@0:a@4:b(c, d)@7: x@17:y@20: ", ""},
      {"tool()", "tool@0:@5: ", ""},
      {"map(a", "", "Expected ')': map(a\n                   ^--- HERE\n"},
      {"map(a) x(b)", "map@0:a@4: ", "Expected ',': map(a) x(b)\n                     ^--- HERE\n"},
      {"(a)", "", "Expected to find name : (a)\n                        ^--- HERE\n"},
      {"map", "", "Expected to find '(' : map\n                          ^--- HERE\n"},
      {"a(b), ", "a@0:b@2: ", "Expected more after ',': a(b), \n                               ^--- HERE\n"},
  };
  for (const auto& [text, read, fault] : cases) {
    std::vector<CallItem> calls;
    std::ostringstream errors, found;
    EXPECT_EQ(parseCallList(text, calls, errors), !*fault);
    for (const CallItem& call : calls) {
      found << call.name.text << "@" << call.name.position << ":";
      for (const TextSpan& argument : call.arguments)
        found << argument.text << "@" << argument.position << ":";
      found << " ";
    }
    EXPECT_EQ(found.str(), read) << text;
    EXPECT_EQ(errors.str(), fault);
  }
}

}  // namespace
}  // namespace kt
