#include "debug/sorel/parameter_text.h"

#include <gtest/gtest.h>

namespace sorel {
namespace {

TEST(ParameterText, IsReadAsTheParameterWantsIt) {
  const std::vector<EnumElementInfo> enums{{-1, "off", ""}, {"text", "words", ""}, {true, "flag", ""}};
  const uint64_t all = ~uint64_t{0};
  const struct {
    const char* type;
    const char* text;
    std::optional<SorelValue> value;
  } cases[] = {
      {"numeric", "  42 ", Words{42}},
      {"numeric", "0X10", Words{16}},
      {"numeric", "010", Words{8}},
      {"numeric", "0b101", Words{5}},
      {"numeric", "2M", Words{2 << 20}},
      {"numeric", "18446744073709551616", Words{0, 1}},
      {"numeric", "", Words{0}},
      {"numeric", "08", {}},
      {"numeric", "0x1k", {}},
      {"numeric", "1kb", {}},
      {"numeric", "-1", {}},
      {"numericSigned", "-1", Words{all}},
      {"numericSigned", "-9223372036854775808", Words{uint64_t{1} << 63, all}},
      {"numericSigned", "-18446744073709551616", Words{0, all}},
      {"numericSigned", "-0", Words{0}},
      {"numericFp", "1.5", Words{0x3FF8000000000000}},
      {"numericFp", " +1.5", Words{0x3FF8000000000000}},
      {"numericFp", "0x1p3", Words{0x4020000000000000}},
      {"numericFp", "1.5x", {}},
      {"string", "42", "42"},
      {"string", "off", Words{all}},
      {"numeric", "words", "text"},
      {"numeric", "flag", {}},
  };
  for (const auto& [type, text, value] : cases) {
    ResourceInfo parameter{.type = type, .enums = enums};
    EXPECT_EQ(parameterValueFromText(text, parameter), value) << type << " " << text;
  }
}

TEST(ParameterText, ShowsDefaults) {
  const std::vector<EnumElementInfo> enums{{1u, "one", ""}};
  const std::pair<ResourceInfo, const char*> cases[] = {
      {{.bitWidth = 64, .parameterInfo = ParameterInfo{{7}}}, "7"},
      {{.bitWidth = 8, .enums = enums, .parameterInfo = ParameterInfo{{1}}}, "one"},
      {{.bitWidth = 64, .type = "numericSigned", .parameterInfo = ParameterInfo{{kNone}}}, "-1"},
      {{.bitWidth = 64, .type = "numericFp", .parameterInfo = ParameterInfo{{0x3FF8000000000000}}}, "1.5"},
      {{.bitWidth = 65, .parameterInfo = ParameterInfo{{2, 1}}}, "0x00000000000000010000000000000002"},
      {{.type = "string", .parameterInfo = ParameterInfo{{}, "a text"}}, "a text"},
  };
  for (const auto& [parameter, text] : cases) EXPECT_EQ(defaultTextOf(parameter), text);
}

}  // namespace
}  // namespace sorel
