#include "runtime/configuration_file.h"

#include <map>
#include <sstream>

#include "runtime/simulation_fixture.h"

namespace scx {
namespace {

using ConfigurationFile = Simulation;  // its report handler shows the errors

TEST_F(ConfigurationFile, SetsOneParameterWithEachLine) {
  std::istringstream in(R"(
    # a comment
    cpu0.limit = 12      # cycles
    uart.title="a # b"
    uart.note = it's # this isn't in quotes
    a.b = 'x=y'
    a.c = say "hello" # a = "b # c"
    a.e = "one # quote is part of the value
    a.d =
  )");
  std::map<std::string, std::string> set;
  EXPECT_TRUE(
      readAssignments(in, "file", [&](auto& name, auto& value) { return set.emplace(name, value).second; }));
  const std::map<std::string, std::string> expected = {{"cpu0.limit", "12"},     {"uart.title", "a # b"},
                                                       {"uart.note", "it's"},    {"a.b", "x=y"},
                                                       {"a.c", "say \"hello\""}, {"a.d", ""},
                                                       {"a.e", "\"one"}};
  EXPECT_EQ(set, expected);
}

TEST_F(ConfigurationFile, ReportsEveryErrorWithItsLine) {
  std::istringstream in("cpu0.limit\n = 5\nno.such=1\ngood=1\n");
  int good = 0;
  sc_core::sc_report_handler::set_actions(sc_core::SC_ERROR, sc_core::SC_DISPLAY);
  testing::internal::CaptureStdout();
  EXPECT_FALSE(readAssignments(in, "my.cfg", [&](auto& name, auto&) { return name == "good" && ++good; }));
  const std::string text = testing::internal::GetCapturedStdout();
  for (const char* fault :
       {"my.cfg:1: Missing '='", "my.cfg:2: Missing lvalue", "my.cfg:3: Could not set parameter 'no.such'"})
    EXPECT_NE(text.find(fault), std::string::npos) << fault << " in:\n" << text;
  EXPECT_EQ(good, 1);
}

}  // namespace
}  // namespace scx
