// Plug-ins that set the processor's timing, or prefetch into its caches, as users see them.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <string>

#include "foundations/test_folder.h"
#include "runtime/program_runner.h"

namespace {

bool has(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }

size_t count(const std::string& text, const std::string& part) {
  size_t found = 0;
  for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
  return found;
}

scx::ProgramResult run(std::vector<std::string> arguments) {
  arguments.insert(arguments.end(), {"-q", "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0", "-C",
                                     "zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0"});
  return scx::runProgram(std::move(arguments));
}

TEST(Performance, InstructionsTakeTheCyclesOfAFile) {
  const kt::TestFolder folder;
  std::ofstream(folder / "classes.cpi") << "DefineClass Multiply Mask=0xfe00007f Value=0x02000033 ISet=Z32\n"
                                           "DefineClass Add Mask=0xfe00707f Value=0x33 ISet=Z32\n";
  std::ofstream(folder / "a|b.cpi") << "DefineCpuType Mine ISets=Z32\n"
                                       "Include FilePath=classes.cpi\n"
                                       "DefineMixIn Long Mask=0x4000 Value=0x4000 Suffix=long\n"
                                       "DefineGroup Slow ISet=Z32 Classes=Multiply Mix=Long\n"
                                       "DefineCpi Slow_long ISet=Z32 Cpi=10 CpuType=Mine\n"
                                       "DefineCpi Add ISet=Z32 Cpi=1.5 CpuType=Mine\n"
                                       "MapCpu *.cpu0 ToCpuType=Mine\n";
  const std::string program = "tests/programs/cycles.elf";
  const auto example = run({"--cpi-file", "../../firmware/cycles.cpi", program});
  EXPECT_TRUE(has(example.output, "CPIPerClassPlugin: constructed - CPI file loaded correctly\n"));
  EXPECT_TRUE(has(
      example.output,
      "CPIPerClassPlugin: Requested Core Perfomance Profile for Instance:\"ZEP_KALU2_Ombra_DRX_710.cpu0\" of Type:\"ZURN_Pexim-K7\"\n"))
      << example.output;
  EXPECT_TRUE(
      has(example.output, "add 100 100\nload 200 100\njump 200 100\nmultiply 300 100\ndivide 2000 100\n"))
      << example.output;
  const auto mapped = run({"--cpi-file", folder / "a|b.cpi", program});
  EXPECT_TRUE(
      has(mapped.output, "add 150 100\nload 100 100\njump 100 100\nmultiply 100 100\ndivide 1000 100\n"))
      << mapped.output << mapped.errors;
}

TEST(Performance, AFaultyFileLeavesOneCycleForEachInstruction) {
  const auto result = run({"--cpi-file", "no.cpi", "tests/programs/cycles.elf"});
  EXPECT_TRUE(result.errors.starts_with("ERROR [no.cpi] File could not be opened\n")) << result.errors;
  EXPECT_TRUE(has(result.output, "divide 100 100\n"));
  EXPECT_EQ(result.status, 1);
}

TEST(Performance, TimersKeepTheirTimeWhateverInstructionsCost) {
  const kt::TestFolder folder;
  for (const char* cpi : {"0.4", "5"}) {
    std::ofstream(folder / "all.cpi") << "Defaults ISet=* Cpi=" << cpi << "\n";
    const auto result = run({"--cpi-file", folder / "all.cpi", "firmware/timers.elf"});
    EXPECT_TRUE(has(result.output, "10 wake-ups in 100")) << result.output;
    EXPECT_EQ(result.status, 0);
  }
}

TEST(Performance, AFlagInBarsIsListedAsItIsMeant) {
  const auto listing = run({"--plugin", "|prefetch_all_levels|<<internal><DataPrefetch>>", "--list-params"});
  EXPECT_TRUE(has(listing.output, "DataPrefetch.prefetch_all_levels=1 ")) << listing.output;
}

TEST(Performance, PrefetchersSpareMisses) {
  const std::string program = "tests/programs/streaming.elf", data = "<<internal><DataPrefetch>>";
  const std::string line = "cpu0.CACHE_LINE: ", isMiss = " REASON: 0x0", isPrefetch = " REASON: 0x1";
  setenv("QN_TRACE_BYPASS", "1", 1);
  const auto without = run({"--plugin", data, "-C", "DataPrefetch.DataPrefetch.pf_count=0", program});
  const auto with = run({"--plugin", data, program});
  setenv("QUARNEL_DISABLE_TA", "0", 1);
  const auto instructions = run({program});
  unsetenv("QUARNEL_DISABLE_TA");
  unsetenv("QN_TRACE_BYPASS");

  EXPECT_TRUE(has(without.output, "DataPrefetch.DataPrefetch: 0 prefetches issued\n")) << without.output;
  EXPECT_LT(2 * count(with.errors, isMiss), count(without.errors, isMiss));
  const size_t issued = count(with.errors, isPrefetch);
  EXPECT_TRUE(has(with.output, ": " + std::to_string(issued) + " prefetches issued\n")) << with.output;
  const auto figures = [](const scx::ProgramResult& run) {
    return run.output.substr(run.output.find("DataPrefetch."));
  };
  EXPECT_EQ(figures(run({"--plugin", data, program})), figures(with)) << "in another run";

  EXPECT_EQ(count(instructions.errors, isMiss), 1);
  EXPECT_GT(count(instructions.errors, isPrefetch), 10);
}

}  // namespace
