#include "foundations/value_lists.h"

#include <gtest/gtest.h>

#include <sstream>

namespace kt {
namespace {

TEST(ValueLists, SayWhereTheyEnd) {
  const struct {
    const char* text;
    std::vector<ListItem> items;
    size_t place = std::string_view::npos;
  } cases[] = {{"1-10, 15, 22-23", {{1, 10}, {15, {}}, {22, 23}}},
               {" 0x1F - 010 ", {{31, 8}}},
               {"", {}},
               {"1, ", {{1, {}}}},
               {"1,", {{1, {}}}, 1},
               {"5-x", {{5, {}}}, 1},
               {"1-10 x", {{1, 10}}, 5},
               {"99999999999999999999", {}, 0}};
  for (const auto& [text, items, place] : cases) {
    std::vector<ListItem> found;
    EXPECT_EQ(parseList(text, '-', found), place) << text;
    EXPECT_EQ(found, items) << text;
  }
}

TEST(ValueLists, BecomeBits) {
  const struct {
    const char* text;
    bool isStrict;
    const char* bits;
    const char* error;
  } cases[] = {{"30-40", false, "31-30", ""},
               {"40-50, 3", false, "31, 3", ""},
               {"0-2, 5, 7, 8", true, "8-7, 5, 2-0", ""},
               {"30-40", true, "", "The range 30-40 specifies a maximum greater than 31.\n"},
               {"1, 10-1", true, "", "The range 10-1 is not an ascending range.\n"},
               {"1-10 x", true, "", "     1-10 x\n          ^\nExpecting a list of numbers like:-\n"}};
  for (const auto& [text, isStrict, bits, error] : cases) {
    std::vector<bool> found;
    std::ostringstream errors;
    EXPECT_EQ(parseRangeSet("lanes", text, 31, isStrict, found, errors), !*error) << text;
    EXPECT_EQ(bitRanges(found), bits) << text;
    EXPECT_NE(errors.str().find(error), std::string::npos) << errors.str();
  }
  EXPECT_EQ(bitRanges(0x81), "7, 0");
  EXPECT_EQ(bitRanges(~uint64_t{0}), "63-0");
}

}  // namespace
}  // namespace kt
