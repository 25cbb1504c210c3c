#include "runtime/report_handler.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <string>
#include <systemc>

namespace scx {
namespace {

size_t count(const std::string& text, const std::string& part) {
  size_t found = 0;
  for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1)) ++found;
  return found;
}

/// What a report handler with this environment shows of a few messages.
std::string shown(std::initializer_list<std::pair<const char*, const char*>> environment) {
  for (auto [name, value] : environment) setenv(name, value, 1);
  testing::internal::CaptureStdout();
  {
    scx_report_handler reports;
    for (int i = 0; i < 100; ++i) reports.info("engine", "message %d.", i);
    reports.info_at(scx_report_handler::kTrace, "engine", "a step");
    reports.warning(kDeprecated, "%s", std::string(5000, 'x').c_str());
  }
  const std::string text = testing::internal::GetCapturedStdout();
  for (auto [name, value] : environment) unsetenv(name);
  sc_core::sc_report_handler::set_verbosity_level(sc_core::SC_MEDIUM);
  sc_core::sc_report_handler::set_actions(kDeprecated);
  sc_core::sc_report_handler::initialize();  // resets the counts
  return text;
}

TEST(ReportHandler, ShowsTheSameWithAndWithoutASeparateThread) {
  const std::string text = shown({});
  EXPECT_EQ(count(text, "Info: engine: message "), 100u);
  EXPECT_EQ(count(text, std::string(5000, 'x')), 1u) << "long messages aren't cut";
  EXPECT_EQ(count(text, "a step"), 0u);
  EXPECT_EQ(count(text, "You can turn off warnings about"), 1u);
  EXPECT_EQ(shown({{"QN_SCX_ENABLE_ASYNC_REPORT", ""}}), text);
  EXPECT_EQ(shown({{"QN_SCX_ENABLE_ASYNC_REPORT", ""}, {"QN_SCX_ASYNC_REPORT_MAX_SIZE", "0"}}), text);
}

TEST(ReportHandler, ContinuesWhenAFullDiskHasRoomAgain) {
  std::cout.setstate(std::ios::badbit);
  EXPECT_EQ(count(shown({}), "Info: engine: message "), 100u);
  std::cout.clear();
}

TEST(ReportHandler, FollowsTheEnvironment) {
  EXPECT_EQ(count(shown({{"QN_SCX_VERBOSITY_LEVEL", "500"}}), "a step"), 1u);
  EXPECT_EQ(count(shown({{"QN_SCX_VERBOSITY_LEVEL", "100"}}), "message"), 0u);
  EXPECT_EQ(count(shown({{"QN_SCX_DEPRECATION_WARNINGS", "0"}}), "/ZURN/Lumetra/deprecated"), 0u);
}

}  // namespace
}  // namespace scx
