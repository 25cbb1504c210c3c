#include "framework/params.h"

#include <gtest/gtest.h>

namespace kt {
namespace {

TEST(Params, ReadsNumbers) {
  const struct {
    const char* text;
    uint32_t clamped, low;
    int32_t number;
    uint64_t wide;
  } cases[] = {
      {"True", 1, 1, 1, 1},
      {"0x10", 16, 16, 16, 16},
      {"010", 8, 8, 8, 8},
      {"12abc", 12, 12, 12, 12},
      {"abc", 0, 0, 0, 0},
      {"-1", ~0u, ~0u, -1, ~0ull},
      {"4294967296", ~0u, 0, INT32_MAX, 1ull << 32},
  };
  for (const auto& expected : cases) {
    const Params params{{"n", expected.text}};
    uint32_t clamped = 99, low = 99;
    int32_t number = 99;
    uint64_t wide = 99;
    EXPECT_TRUE(params["n"].getUInt(clamped) && params["n"].getUInt32(low) && params["n"].getInt(number) &&
                params["n"].getUInt64(wide));
    EXPECT_EQ(clamped, expected.clamped) << expected.text;
    EXPECT_EQ(low, expected.low) << expected.text;
    EXPECT_EQ(number, expected.number) << expected.text;
    EXPECT_EQ(wide, expected.wide) << expected.text;
  }
}

TEST(Params, ReadsTruthValues) {
  for (const char* text : {"False", "0", ""}) EXPECT_FALSE(bool(Params{{"b", text}}["b"])) << text;
  for (const char* text : {"00", "no", " false"}) EXPECT_TRUE(bool(Params{{"b", text}}["b"])) << text;
}

TEST(Params, LeavesAnOutputAloneWithoutValue) {
  int64_t number = 5;
  EXPECT_FALSE(Params()["n"].getInt64(number));
  EXPECT_EQ(number, 5);
  EXPECT_EQ(Params()["n"].text(), "");
}

TEST(Params, WritesValuesAsText) {
  Params params;
  params["a"] = true;
  params["b"] = -5;
  params["c"] = Params{{"x", "text"}}["x"];
  EXPECT_TRUE(params.parseAssignment(" d = e=f\n"));
  EXPECT_FALSE(params.parseAssignment("g="));
  EXPECT_EQ(params, (Params{{"a", "1"}, {"b", "-5"}, {"c", "text"}, {"d", "e=f"}}));
}

TEST(Params, HandsValuesDownToChildren) {
  const Params params{
      {"cpu.freq", "1"}, {"cpu.l1.size", "2"}, {"cpu0.x", "3"}, {".cpu", "4"}, {"cpufreq", "5"}};
  const Params child = params.getChildParams("cpu");
  EXPECT_EQ(child, (Params{{"freq", "1"}, {"l1.size", "2"}}));
  Params parent;
  parent.addWithPrefix("cpu", child);
  EXPECT_EQ(parent, (Params{{"cpu.freq", "1"}, {"cpu.l1.size", "2"}}));
}

TEST(Params, SubstitutesReferences) {
  const Params params{{"n", "4"}, {"a.b", "$n"}};
  const struct {
    const char* text;
    const char* result;
    std::vector<std::pair<std::string, size_t>> errors;
  } cases[] = {
      {"x$n y${n}z $$ $", "x4 y4z $ $", {{"", 15}}},
      {"${a.b}", "$n", {}},
      {"$no ${no}", "$no ${no}", {{"no", 1}, {"no", 6}}},
      {"${} $1 ${", "${} $1 ${", {{"", 2}, {"", 5}, {"", 9}}},
      {"$n ${n $n", "4 ${n $n", {{"n $n", 5}}},
  };
  for (const auto& [text, result, errors] : cases) {
    std::vector<Params::Unknown> unknown;
    EXPECT_EQ(params.substitute(text, unknown), result);
    ASSERT_EQ(unknown.size(), errors.size()) << text;
    for (size_t i = 0; i < errors.size(); ++i) {
      EXPECT_EQ(unknown[i].name, errors[i].first) << text;
      EXPECT_EQ(unknown[i].position, errors[i].second) << text;
    }
  }
}

}  // namespace
}  // namespace kt
