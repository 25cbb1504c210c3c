#include "components/parameter_values.h"

#include <gtest/gtest.h>

namespace eslapi {
namespace {

TEST(ParameterValues, AreCheckedAgainstTheDescription) {
  struct Case {
    KUMOParameterType_t type;
    std::string text;
    std::string result;  // the value as text, or the fault
    int64_t min = 0, max = 100;
  };
  const Case cases[] = {
      {KUMO_PARAM_STRING, std::string(1023, 'x'), std::string(1023, 'x')},
      {KUMO_PARAM_STRING, std::string(1024, 'x'), "string value length exceeds maximum"},
      {KUMO_PARAM_BOOL, "Yes", "true"},
      {KUMO_PARAM_BOOL, "2", "invalid boolean value"},
      {KUMO_PARAM_INT, "0x10", "16"},
      {KUMO_PARAM_INT, "12abc", "invalid integer value"},
      {KUMO_PARAM_INT, "101", "value is out of range"},
      {KUMO_PARAM_INT, "-1", "value is out of range"},
      {KUMO_PARAM_INT, "-1", "-1", 0, -1},  // the full unsigned range
      {KUMO_PARAM_INT, "4", "value is out of range", 5, INT64_MIN + 7},
      {KUMO_PARAM_INVALID, "1", "unknown parameter type"},
  };
  for (const Case& each : cases) {
    KUMOParameterInfo_t info;
    info.dataType = each.type;
    info.minValue = each.min;
    info.maxValue = each.max;
    std::string fault;
    const auto value = parseParameterValue(info, each.text, fault);
    EXPECT_EQ(value ? textOf(*value) : fault, each.result) << each.text;
  }
}

}  // namespace
}  // namespace eslapi
