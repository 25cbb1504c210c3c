#include "components/view/records.h"

#include <gtest/gtest.h>

using namespace eslapi;

TEST(DebugRecords, TextsAreCutAndTheirTailIsZero) {
  Text text = std::string(2000, 'x');
  EXPECT_EQ(text.view().size(), 1023u);
  text = "short";
  EXPECT_EQ(text, "short");
  EXPECT_EQ(text.c_str()[1023], '\0');
  EXPECT_TRUE(Text(static_cast<const char*>(nullptr)).empty());
}

TEST(DebugRecords, CompareAllFieldsButTheFloatFormat) {
  KUMORegDesc_t a{.name = "R0", .description = "first", .regNumber = 3};
  KUMORegDesc_t b = a;
  b.fpFormat = "%f";
  EXPECT_TRUE(a == b);
  b.details.count = 2;
  EXPECT_FALSE(a == b);
}

TEST(DebugRecords, ListTheirFieldsInOrder) {
  std::string names;
  KUMOParameterValue_t value;
  forEachField(value, [&](const auto& field, const auto&) { names += std::string(field.name) + " "; });
  EXPECT_EQ(names, "parameterID dataType intValue stringValue ");
}
