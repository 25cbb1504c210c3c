#include "foundations/numbers.h"

#include <gtest/gtest.h>

namespace kt {
namespace {

TEST(Numbers, ParsesWholeNumbers) {
  const struct {
    const char* text;
    std::optional<uint64_t> value;
  } cases[] = {
      {"0x1F", 31},  {"010", 8},    {"18446744073709551615", ~0ull},
      {"-1", ~0ull}, {"12abc", {}}, {"18446744073709551616", {}},
      {"", {}},      {"0x", {}},    {"5 ", {}},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(parseNumber(text), value) << text;
}

TEST(Numbers, ParsesIntegersOfTheCommandLine) {
  const struct {
    const char* text;
    int64_t value;
    size_t end;
  } cases[] = {
      {"16k", 16384, 3},
      {"0x1F", 31, 4},
      {"010", 8, 3},
      {"0b101", 5, 5},
      {" -4M", -4194304, 4},
      {"0x10000000000000000", 1ll << 60, 18},
      {"12kb", 12288, 3},
      {"abc", 0, 0},
      {"", 0, 0},
      {"k", 0, 0},
      {"+1p", 1ll << 50, 3},
      {"15p", 15ll << 50, 3},
      {"99999999999g", 99999999999, 11},
  };
  for (const auto& [text, value, end] : cases) {
    size_t stopped = 99;
    EXPECT_EQ(parseInteger(text, &stopped), value) << text;
    EXPECT_EQ(stopped, end) << text;
  }
  EXPECT_EQ(parseInteger("0xff", nullptr, 16), 255);
  EXPECT_EQ(parseInteger("ff", nullptr, 16), 255);
}

TEST(Numbers, ReadsTruthWords) {
  bool error = false;
  EXPECT_TRUE(stringToBool("YES", &error));
  EXPECT_FALSE(error);
  EXPECT_FALSE(stringToBool("off", &error));
  EXPECT_FALSE(error);
  for (const char* text : {"2", " yes", ""}) {
    EXPECT_FALSE(stringToBool(text, &error));
    EXPECT_TRUE(error) << text;
  }
}

TEST(Numbers, ReadsTheEnvironment) {
  unsetenv("KALU2_TEST_NUMBER");
  EXPECT_EQ(environmentNumber("KALU2_TEST_NUMBER", 7), 7u);
  setenv("KALU2_TEST_NUMBER", "0x10 ms", 1);
  EXPECT_EQ(environmentNumber("KALU2_TEST_NUMBER", 7), 16u);
  setenv("KALU2_TEST_NUMBER", "on", 1);
  EXPECT_EQ(environmentNumber("KALU2_TEST_NUMBER", 7), 0u);
}

TEST(Numbers, ReadsKeyAndValue) {
  const auto found = parseKeyValue(" a = b=c ");
  ASSERT_TRUE(found);
  EXPECT_EQ(found->key, "a");
  EXPECT_EQ(found->value, "b=c");
  for (const char* text : {"a", "=b", "a= "}) EXPECT_FALSE(parseKeyValue(text)) << text;
}

TEST(Numbers, FitIntoTheirType) {
  EXPECT_EQ(parseAs<int16_t>("32767"), 32767);
  EXPECT_EQ(parseAs<int16_t>("0x7fff"), 32767);
  EXPECT_EQ(parseAs<int16_t>("32768"), std::nullopt);
  EXPECT_EQ(parseAs<int16_t>("-32768"), -32768);
  EXPECT_EQ(parseAs<int16_t>("0xffffffffffffffff"), -1);
  EXPECT_EQ(parseAs<uint16_t>("65536"), std::nullopt);
  EXPECT_EQ(parseAs<uint32_t>("010"), 8u);
  EXPECT_EQ(parseAs<int32_t>("12abc"), std::nullopt);
  EXPECT_EQ(parseAs<int32_t>(""), 0);
  EXPECT_EQ(parseAs<uint64_t>("18446744073709551615"), ~uint64_t{0});
  EXPECT_EQ(parseAs<uint64_t>("18446744073709551616"), std::nullopt);
  EXPECT_EQ(parseAs<bool>("off"), false);
  EXPECT_EQ(parseAs<bool>("xyz"), std::nullopt);
}

}  // namespace
}  // namespace kt
