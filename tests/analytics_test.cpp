// Usage reports of a run, when a library for them is installed.
#include <gtest/gtest.h>

#include <cstdlib>
#include <regex>
#include <string>

#include "runtime/program_runner.h"

namespace {

constexpr const char* kPlatform = "ZEP_KALU2_Ombra_DRX_710";

/// Everything that the client and the library print.
std::string reportsOf(std::vector<std::string> arguments) {
  setenv("LD_LIBRARY_PATH", "tests/analytics", 1);
  setenv("ZURN_LUMETRA_ANALYTICS_LOG_ENABLE", "1", 1);
  arguments.insert(arguments.end(),
                   {"-q", "firmware/hello.elf", "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0"});
  const auto result = scx::runProgram(arguments);
  unsetenv("ZURN_LUMETRA_ANALYTICS_LOG_ENABLE");
  unsetenv("LD_LIBRARY_PATH");
  EXPECT_EQ(result.status, 3);
  return result.errors;
}

TEST(Analytics, ReportWhatARunUses) {
  const std::string reports = reportsOf({"--sorel-server", "--run"});
  const auto count = [&](const std::string& expression) {
    const std::regex wanted(expression);
    return std::distance(std::sregex_iterator(reports.begin(), reports.end(), wanted), {});
  };
  const std::string client = "ZURN Lumetra Analytics: ";
  EXPECT_EQ(count(client + "Version running is 11.14\n"), 1) << reports;
  EXPECT_EQ(count(client + "ID: " + kPlatform + "\n"), 1);
  EXPECT_EQ(count(client + "Standalone \\(prebuilt\\) platform: Yes\n"), 1);
  EXPECT_EQ(count("SimulationInfo.DebugServer=Sorel\n"), 1);
  EXPECT_EQ(count("SimulationInfo.ZurnIP=HostBridge\n"), 1);
  EXPECT_EQ(count("SimulationInfo.ZurnIP=SMSC_91C111\n"), 1);
  EXPECT_EQ(count("SimulationInfo.ZurnIP=PPUv1\n"), 5);
  EXPECT_EQ(count("SimulationInfo.SessionLength=[0-9.e+]+\nEnd\n$"), 1) << "it is the last report";
}

TEST(Analytics, FailWithoutHarmToTheRun) {
  setenv("FAULTY_ANALYTICS", "1", 1);
  const std::string reports = reportsOf({});
  unsetenv("FAULTY_ANALYTICS");
  for (const char* line : {"The analytics library has failed: no ZurnIP\n", "\" failed.\n",
                           "The analytics library has failed: no SessionLength\nEnd\n",
                           "End\nZURN Lumetra Analytics: The analytics library has failed.\n"}) {
    EXPECT_NE(reports.find(line), reports.npos) << line << reports;
  }
}

TEST(Analytics, AreOnlyThereForThoseWhoWantThem) { EXPECT_EQ(reportsOf({"--disable-analytics"}), ""); }

}  // namespace
