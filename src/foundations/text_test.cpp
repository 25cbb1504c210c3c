#include "foundations/text.h"

#include <gtest/gtest.h>

namespace kt {
namespace {

using Pieces = std::vector<std::string_view>;

TEST(Text, SplitsAndJoins) {
  EXPECT_EQ(split("a.b.", '.'), (Pieces{"a", "b", ""}));
  EXPECT_EQ(split("a.b.c", '.', 1), (Pieces{"a", "b.c"}));
  EXPECT_TRUE(split("", '.').empty());
  EXPECT_EQ(splitQuoted(R"(a, "b,c" ,d"x,\",y"e)", ','), (Pieces{"a", "b,c", R"(d"x,\",y"e)"}));
  EXPECT_EQ(join(Pieces{"a", "", "b"}, ", "), "a, , b");
}

TEST(Text, ReplacesWithoutRescanning) {
  EXPECT_EQ(replaceAll("aaaa", "aa", "a"), "aa");
  EXPECT_EQ(replaceAll("x.y", ".", ".."), "x..y");
  EXPECT_EQ(replaceAll("abc", "", "-"), "abc");
}

TEST(Text, QuotesEveryByte) {
  EXPECT_EQ(quote(std::string_view("a\n\"b\\\0\xC8", 7)), R"("a\n\"b\\\000\310")");
}

TEST(Text, MakesIdentifiers) {
  EXPECT_EQ(makeIdentifier("1st-port"), "_1st_port");
  EXPECT_EQ(makeIdentifier(""), "_");
  EXPECT_TRUE(isIdentifier("_a1"));
  EXPECT_FALSE(isIdentifier("1a"));
  EXPECT_FALSE(isIdentifier("a-b"));
}

TEST(Text, KnowsChildNames) {
  EXPECT_TRUE(isSameOrChildName("board.cpu0", "board"));
  EXPECT_TRUE(isSameOrChildName("board", "board"));
  EXPECT_FALSE(isSameOrChildName("boardcpu", "board"));
  EXPECT_FALSE(isSameOrChildName("boar", "board"));
}

TEST(Text, FormatsAnyLength) { EXPECT_EQ(formatText("%5000d", 7).size(), 5000u); }

}  // namespace
}  // namespace kt
