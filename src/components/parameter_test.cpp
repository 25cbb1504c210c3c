#include "components/parameter.h"

#include <gtest/gtest.h>

namespace kt {
namespace {

TEST(Parameter, TextsAreCheckedAgainstTheDescription) {
  using Kind = ParameterInfo::Kind;
  struct Case {
    Kind kind;
    std::string text;
    std::string result;  // the value as text, or the error
    Limits limits = {0, 100};
  };
  const Case cases[] = {
      {Kind::Text, std::string(1023, 'x'), std::string(1023, 'x')},
      {Kind::Text, std::string(1024, 'x'), "string value length exceeds maximum"},
      {Kind::Bool, "Yes", "true"},
      {Kind::Bool, "off", "false"},
      {Kind::Bool, "2", "invalid boolean value"},
      {Kind::Integer, "0x10", "16"},
      {Kind::Integer, "12abc", "invalid integer value"},
      {Kind::Integer, "101", "value is out of range"},
      {Kind::Integer, "-1", "value is out of range"},
      {Kind::Integer, "18446744073709551615", "-1", {0, -1}},  // all 64-bit numbers
      {Kind::Integer, "4", "value is out of range", {5, INT64_MIN + 7}},
      {Kind::Integer, "-1", "0", {.min = 0}},  // the nearest valid one, since one end is open
      {Kind{}, "1", "unknown parameter type"},
  };
  for (const Case& each : cases) {
    const ParameterInfo info{.name = "level", .kind = each.kind, .limits = each.limits};
    std::string fault;
    const auto value = info.parse(each.text, fault);
    EXPECT_EQ(value ? value->text : fault, each.result) << each.text;
  }
}

}  // namespace
}  // namespace kt
