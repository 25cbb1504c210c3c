#include "foundations/escapes.h"

#include <gtest/gtest.h>

namespace kt {
namespace {

TEST(Escapes, CanBeUndone) {
  const std::pair<const char*, const char*> cases[] = {{"a\n\t\"'\\", "a\\n\\t\\042\\'\\\\"},
                                                       {"\1A", "\\001A"},
                                                       {"\1G", "\\x01G"},
                                                       {"plain@?", "plain@?"},
                                                       {"\f", "\\x0c"}};
  for (const auto& [text, escaped] : cases) {
    EXPECT_EQ(escape(text), escaped);
    EXPECT_EQ(unescape(escaped), text);
  }
  EXPECT_EQ(escape("@??", true), "\\x40\\x3f?");
  EXPECT_EQ(unescape("\\101\\x41\\q\\"), "AAq");
  EXPECT_EQ(quoteIfNeeded("cpu0"), "cpu0");
  EXPECT_EQ(quoteIfNeeded("a \"b\\"), "\"a \\\"b\\\\\"");
}

TEST(Texts, HaveCommonPrefixesAndSuffixes) {
  EXPECT_EQ(commonPrefix("board.cpu0", "board.cpu1"), "board.cpu");
  EXPECT_EQ(commonPrefix("a", ""), "");
  EXPECT_EQ(commonSuffix("left.clk", "right.clk"), "t.clk");
  EXPECT_EQ(baseName("a/b\\c"), "b\\c");
  EXPECT_EQ(baseName("a\\c"), "c");
  EXPECT_EQ(baseName("c"), "c");
}

}  // namespace
}  // namespace kt
