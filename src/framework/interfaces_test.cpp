#include "framework/interfaces.h"

#include <gtest/gtest.h>

namespace {

struct Clock : eslapi::KUInterface {
  static constexpr const char* name = "test.Clock";
  static constexpr uint32_t revision = 1;
};
struct Display : eslapi::KUInterface {
  static constexpr const char* name = "test.Display";
  static constexpr uint32_t revision = 0;
};
struct Watch final : Clock, Display {
  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override {
    return eslapi::answerAs<Clock, Display>(this, name, minRevision, actualRevision);
  }
};

TEST(Interfaces, AnObjectAnswersForEachOfItsInterfaces) {
  Watch watch;
  Clock* clock = &watch;
  EXPECT_EQ(eslapi::obtain<Display>(clock), &watch);
  EXPECT_NE(eslapi::obtain<eslapi::KUInterface>(clock), nullptr);
  EXPECT_EQ(clock->ObtainInterface("eslapi.KUInterface", 1, nullptr), nullptr);
  EXPECT_EQ(clock->ObtainInterface(nullptr, 0, nullptr), nullptr);

  uint32_t actual = 7;
  EXPECT_EQ(clock->ObtainInterface("test.Clock", 2, &actual), nullptr);
  EXPECT_EQ(actual, 7u);
  EXPECT_EQ(clock->ObtainInterface("test.Clock", 0, &actual), clock);
  EXPECT_EQ(actual, 1u);
}

TEST(Interfaces, ARegistryKeepsTheNewestRevision) {
  eslapi::KUInterfaceRegistry registry("test registry");
  EXPECT_EQ(eslapi::obtain<eslapi::KUInterfaceRegistry>(&registry), &registry);

  Watch first, second;
  registry.RegisterInterface("test.Clock", 1, static_cast<Clock*>(&first));
  registry.RegisterInterface("test.Clock", 0, static_cast<Clock*>(&second));
  EXPECT_EQ(eslapi::obtain<Clock>(&registry), &first);
  registerAs<Clock>(registry, &second);
  EXPECT_EQ(eslapi::obtain<Clock>(&registry), &second);

  registry.RegisterInterface("", 0, static_cast<Clock*>(&first));
  registry.RegisterInterface("nothing", 0, nullptr);
  std::string names;
  registry.EnumerateInterfaces([&](const std::string& name, uint32_t) { names += name + " "; });
  EXPECT_EQ(names, "eslapi.KUInterface eslapi.KUInterfaceRegistry test.Clock ");
}

TEST(Interfaces, ATooHighRevisionIsReportedOnlyWhenAskedFor) {
  eslapi::KUInterfaceRegistry registry("test registry");
  Watch watch;
  registerAs<Clock>(registry, &watch);
  testing::internal::CaptureStderr();
  EXPECT_EQ(registry.ObtainInterface("test.Clock", 2, nullptr), nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  registry.EnableRevisionErrors("Update the program.\n");
  testing::internal::CaptureStderr();
  EXPECT_EQ(registry.ObtainInterface("test.Clock", 2, nullptr), nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Error: Newer revision '2' of interface 'test.Clock' requested than available (1).\n"
            "       Update the program.\n");
}

TEST(Interfaces, AComponentIsFoundByNameOrTheReasonIsGiven) {
  eslapi::KUInterfaceRegistry registry("test registry");
  Watch watch;
  const char* error = nullptr;
  EXPECT_EQ(kt::ComponentRegistry::obtain<Clock>(&registry, "watch", &error), nullptr);
  EXPECT_STREQ(error, "ComponentRegistry interface not found");

  kt::SimpleComponentRegistry components(&registry);
  registerAs<kt::ComponentRegistry>(registry, &components);
  EXPECT_EQ(kt::ComponentRegistry::obtain<Clock>(&registry, "watch", &error), nullptr);
  EXPECT_STREQ(error, "component not found in component registry");

  components.registerComponent("watch", static_cast<Clock*>(&watch));
  components.hideComponent("watch");
  components.enumerateComponents(
      [](const std::string& name, eslapi::KUInterface*) { ADD_FAILURE() << name; });
  EXPECT_EQ(kt::ComponentRegistry::obtain<Clock>(&components, "watch", &error), &watch);
  EXPECT_EQ(
      kt::ComponentRegistry::obtainComponentInterface(&registry, "watch", "test.Clock", 2, nullptr, &error),
      nullptr);
  EXPECT_STREQ(error, "interface not found");
  EXPECT_EQ(kt::ComponentRegistry::obtainComponentInterface(nullptr, nullptr, nullptr, 0, nullptr, &error),
            nullptr);
  EXPECT_STREQ(error, "componentRegistryInterface pointer may not be NULL");
}

}  // namespace
