#include "debug/sorel/instantiation.h"

#include <gtest/gtest.h>

#include <bit>

namespace sorel {
namespace {

Words real(double number) { return {std::bit_cast<uint64_t>(number)}; }

const std::vector<ResourceInfo> kParameters{
    {.name = "text", .type = "string", .parameterInfo = ParameterInfo{{}, "default"}},
    {.name = "cpu.count", .bitWidth = 8, .parameterInfo = ParameterInfo{{1}, "", {1}, {3}}},
    {.name = "signed", .bitWidth = 64, .type = "numericSigned", .parameterInfo = ParameterInfo{{}, "", {0}}},
    {.name = "real",
     .bitWidth = 32,
     .type = "numericFp",
     .parameterInfo = ParameterInfo{real(0.5), "", {}, real(1.5)}},
    {.name = "wide", .bitWidth = 100, .parameterInfo = ParameterInfo{{7}, "", {}, {0, 1}}}};

TEST(Instantiation, SaysWhatIsWrongWithAValue) {
  const struct {
    const char* name;
    SorelValue value;
    const char* message;
  } cases[] = {
      {"text", "x", ""},
      {"text", Words{1}, "Expected string value"},
      {"other", "x", "Cannot set unknown parameter \"other\""},
      {"cpu.count", Words{3}, ""},
      {"cpu.count", "3", "Expected numeric value (encoded as array of NumberU64)"},
      {"cpu.count", Words{}, "Expected numeric value (encoded as array of NumberU64)"},
      {"cpu.count", Words{9}, "Parameter value 9 (0x9) is greater than the maximum permitted value 3 (0x3)"},
      {"cpu.count", Words{0}, "Parameter value 0 (0x0) is less than the minimum permitted value 1 (0x1)"},
      {"signed", Words{kNone}, "Parameter value -1 is less than the minimum permitted value 0"},
      {"real", real(2), "Parameter value 2 is greater than the maximum permitted value 1.5"},
      {"wide", Words{0, 1}, ""},
      {"wide", Words{1, 1}, "Parameter value is greater than the maximum permitted value"},
  };
  for (const auto& [name, value, message] : cases) {
    InstantiationResult result;
    const InstantiationContext context(result, kParameters, {{name, value}}, "plugin");
    EXPECT_EQ(result.success, !*message) << name;
    EXPECT_EQ(result.errors.empty() ? "" : result.errors[0].message, message);
  }
}

TEST(Instantiation, FillsInDefaultsAndHandsThemToParts) {
  InstantiationResult result;
  InstantiationContext context(result, kParameters, {{"cpu.count", Words{2}}}, "");
  EXPECT_EQ(context.get("text").toString(), "default");
  EXPECT_EQ(context.get("signed").toS64(), 0);
  EXPECT_EQ(context.get("real").toDouble(), 0.5);
  EXPECT_EQ(context.getWords("wide"), (Words{7, 0}));
  EXPECT_EQ(context.createChild("cpu").get("count").toU64(), 2u);
  EXPECT_THROW(context.get("count"), SorelInternalError);
  EXPECT_TRUE(result.success && result.errors.empty());
}

}  // namespace
}  // namespace sorel
