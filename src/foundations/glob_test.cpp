#include "foundations/glob.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

namespace kt {
namespace {

TEST(Glob, Matches) {
  const struct {
    const char* pattern;
    const char* matching;
    const char* other;
  } cases[] = {
      {"", "", "a"},
      {"*?", "a", ""},
      {"?", "a", ""},
      {"a*", "a", "ba"},
      {"*a*b", "xaxb", "xaxc"},
      {"*x", "abcx", "abc"},
      {"A", "A", "a"},
      {"[]]", "]", "a"},
      {"[!]a]", "b", "]"},
      {"[a-]", "-", "b"},
      {"[-a]", "-", "b"},
      {"[!-]", "a", "-"},
      {"[z-a]", "z", "a"},
      {"[a-c-e]", "d", "f"},
      {"[!a-c]", "d", "b"},
      {"[\\]", "\\", "a"},
      {"[\\]]", "\\]", "]"},
      {"\\*", "*", "a"},
      {"[\xE0-\xEF]", "\xE5", "\xDF"},
      {"board.*.uart[0-3]", "board.dut.uart2", "board.dut.uart4"},
  };
  for (const auto& [pattern, matching, other] : cases) {
    EXPECT_TRUE(GlobStyleMatch(pattern, matching)) << pattern;
    EXPECT_FALSE(GlobStyleMatch(pattern, other)) << pattern;
  }
}

TEST(Glob, ReportsOnlyErrorsThatItReaches) {
  for (const char* pattern : {"[", "[abc", "[]", "[!]", "*["}) {
    EXPECT_THROW(GlobStyleMatch(pattern, "a"), std::runtime_error) << pattern;
    EXPECT_FALSE(GlobStyleMatch(pattern, "")) << pattern;
  }
  EXPECT_THROW(GlobStyleMatch("\\", ""), std::runtime_error);
}

TEST(Glob, ManyStarsTakeNoTime) {
  std::string pattern;
  for (int i = 0; i < 50; ++i) pattern += "*a";
  EXPECT_FALSE(GlobStyleMatch(pattern + "b", std::string(2000, 'a')));
}

}  // namespace
}  // namespace kt
