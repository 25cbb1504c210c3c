// Runs the program with command lines as users write them.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "foundations/test_folder.h"
#include "runtime/program_runner.h"

namespace scx {
namespace {

namespace fs = std::filesystem;

struct CommandLineTest : testing::Test {
  const kt::TestFolder folder;
};

constexpr const char* kTry = "Try 'kalu2 --help' for more information.\n";

TEST_F(CommandLineTest, RefusesWrongCommandLines) {
  struct Case {
    std::vector<std::string> arguments;
    std::string error;  // after the program's name
  };
  const Case parserErrors[] = {
      {{"--frobnicate"}, ": unrecognized option `--frobnicate'\n"},
      {{"--list"}, ": option `--list' is ambiguous\n"},
      {{"--help=x"}, ": option `--help=x' doesn't allow an argument\n"},
      {{"--simlimit"}, ": option `--simlimit' requires an argument\n"},
      {{"-q", "-lx"}, ": invalid option -- x\n"},
      {{"-Q5"}, ": invalid option -- Q\n"},
      {{"-a"}, ": option requires an argument -- a\n"},
      {{"--help", "--bogus"}, ": unrecognized option `--bogus'\n"},
  };
  for (const auto& [arguments, error] : parserErrors) {
    const ProgramResult result = runProgram(arguments);
    EXPECT_EQ(result.errors, "kalu2" + error + kTry);
    EXPECT_EQ(result.output, "");
    EXPECT_EQ(result.status, 1) << error;
  }

  const std::string endless(5000, 'x');
  const Case valueErrors[] = {
      {{"--cpulimit", "1s"}, ": --cpulimit: invalid value.\n"},
      {{"--timelimit="}, ": --timelimit: invalid value.\n"},
      {{"--simlimit", "nan"}, ": --simlimit: invalid value.\n"},
      {{"--cyclelimit", "-5"}, ": --cyclelimit: invalid value.\n"},
      {{"-O", "x"}, ": --opt-level: invalid value\n"},
      {{"--data", "f.bin"}, ": --data: no address value is given.\n"},
      {{"--data", "core=f.bin@S:"}, ": --data: no address value is given.\n"},
      {{"--dump", "f.bin"}, ": --dump: no address and size is given\n"},
      {{"--dump", "f.bin@S:"}, ": --dump: no address value is given\n"},
      {{"--dump=f.bin@0x100"}, ": --dump: no size value is given\n"},
      {{"--dump", "f.bin@zero,16"}, ": --dump: invalid address value 'zero'\n"},
      {{"--dump", "f.bin@0,16z"}, ": --dump: invalid size value '16z'\n"},
      {{"--start", "cpu0=main"}, ": --start: invalid address value main\n"},
      {{"-b", "cpu0=x:0"}, ": --break: invalid thread ID x\n"},
      {{"-b", "0x100000000:0"}, ": --break: invalid thread ID 0x100000000\n"},
      {{"-b", ""}, ": --break: invalid address value \n"},
      {{"-C", "a.b"}, ": --parameter: error in parameter specification, format is: INST.PARAM=VALUE.\n"},
      {{"--cpi-file", "/dev/null", "--cpi-file", "/dev/null"},
       ": --cpi-file: only one file is allowed; it can include others\n"},
      {{"-f", "missing"}, ": --config-file: file missing does not exist\n"},
      {{"--fast-ram", "missing"}, ": --fast-ram: file missing does not exist\n"},
      {{"--sorel-port=70000"}, ": --sorel-port: invalid value.\n"},
      {{"--sorel-port-range", "7100"}, ": --sorel-port-range: invalid format. Range should be MIN:MAX\n"},
      {{"--sorel-port-range", "7100:x"}, ": --sorel-port-range: invalid MAX value.\n"},
      {{"-r", "missing"}, ": 'missing': The input argument provided is not a directory\n"},
      {{"--plugin", "a=1|missing.so"}, ": 'a=1|missing.so': plug-in not found with path: missing.so\n"},
      {{"cpu0.elf"}, ": 'cpu0.elf': application file not found\n"},
      {{"-a", "cpu0=/"}, ": '/': application file not found\n"},
      {{"-a", "/a=b/c"}, ": '/a=b/c': application file not found\n"},
      {{endless}, ": '" + endless + "': File name too long\n"},
      {{"-s", endless}, ": '" + endless + "': The input argument provided is not a directory\n"},
      {{"--data", "/home/me@here/f.bin@0x1000"}, ": '/home/me@here/f.bin': data file not found\n"},
      {{"-l", "-o", "/missing/file"}, ": --output: cannot open file for writing '/missing/file'\n"},
  };
  for (const auto& [arguments, error] : valueErrors) {
    const ProgramResult result = runProgram(arguments);
    EXPECT_EQ(result.errors, "kalu2" + error);
    EXPECT_EQ(result.status, 1) << error;
  }

  const ProgramResult unknown = runProgram({"-C", "no.such=1"});
  EXPECT_TRUE(unknown.errors.ends_with("--parameter: parameter no.such not set\n")) << unknown.errors;
  EXPECT_EQ(unknown.status, 1);
  EXPECT_TRUE(runProgram({"-l", "-Q"}).errors.ends_with("kalu2: option '-Q' requires an argument\n"));
}

TEST_F(CommandLineTest, ExplainsItself) {
  const ProgramResult help = runProgram({"--help"});
  EXPECT_EQ(help.status, 0);
  EXPECT_EQ(help.errors, "");
  EXPECT_TRUE(help.output.starts_with(
      "Usage: kalu2 [OPTION]... [APPLICATION]...\n\n"
      "-L, --kumo-log                                      log all KUMO calls into an XML logfile\n"))
      << help.output;
  EXPECT_NE(
      help.output.find(
          "\n-T, --timelimit N                                   number of wall clock seconds for the simulator to run, excluding startup and shutdown.\n"
          "                                                    Ends runs with a debug server, too (default: unlimited)\n"),
      std::string::npos);
  EXPECT_TRUE(
      help.output.ends_with("    --version                Print version info\n\n\n"
                            "To stop running simulation press Ctrl+C\n\n"));
  EXPECT_EQ(help.output.find("--opt-level"), std::string::npos);
  EXPECT_NE(runProgram({"--hhelp"}).output.find("\n-O, --opt-level N "), std::string::npos);

  const ProgramResult version = runProgram({"--version"});
  EXPECT_EQ(version.status, 0);
  EXPECT_TRUE(version.output.starts_with("\nLumetra [11.14.24 (")) << version.output;
  EXPECT_EQ(std::ranges::count(version.output, '\n'), 5);
}

TEST_F(CommandLineTest, ListsParameters) {
  const ProgramResult text = runProgram({"--list-par", "-C", "ref_clk_frequency='30000000'"});
  EXPECT_EQ(text.status, 0);
  EXPECT_TRUE(text.output.starts_with(
      "# Parameters:\n"
      "# instance.parameter=value       #(type, mode) default = 'def value' : description : [min..max]\n"
      "#------------------------------------------------------------------------------\n"))
      << text.output;
  EXPECT_NE(
      text.output.find(
          "\nref_clk_frequency=30000000                            # (int   , init-time) default = '0x17d7840' : Reference clock frequency in Hz: default 25MHz\n"),
      std::string::npos)
      << text.output;

  // The listing is printed before the program looks for the application.
  const std::string file = folder / "list";
  const ProgramResult toFile = runProgram({"-lo", file, "-C", "ref_clk_frequency=30000000", "missing.elf"});
  EXPECT_EQ(toFile.status, 0);
  EXPECT_EQ(toFile.output + toFile.errors, "");
  EXPECT_EQ(kt::contentsOf(file), text.output);
}

TEST_F(CommandLineTest, StopsAtItsLimits) {
  const std::string idle = "zep_kalu2_board.kestr3_systemcontrol.cpu0wait=1";  // there is no program
  const ProgramResult simulated = runProgram({"--simlimit", "0.001", "--stat", "-C", idle});
  EXPECT_EQ(simulated.status, 0) << simulated.errors;
  EXPECT_NE(simulated.output.find("Simulated time has been exceeded."), std::string::npos);
  EXPECT_NE(simulated.output.find(": 0.001000s\n"), std::string::npos) << simulated.output;

  const ProgramResult both = runProgram({"--simlimit", "1", "--timelimit", "1", "--cpulimit", "2", "-p"});
  EXPECT_EQ(
      both.errors,
      "kalu2: command line option --print-port-number ignored because no --kumo-server or --sorel-server option specified\n"
      "kalu2: command line option --cpulimit is ignored because it is greater than --timelimit\n");
}

TEST_F(CommandLineTest, StopsOnSignals) {
  const struct {
    int signal;
    int status;
  } cases[] = {{SIGINT, 0}, {SIGQUIT, 1}, {SIGTERM, 2}};
  setenv("QN_SCX_VERBOSITY_LEVEL", "500", 1);  // the program then says when the simulation runs
  for (const auto& [signal, status] : cases) {
    bool sent = false;
    const ProgramResult result =
        runProgram({"-C", "zep_kalu2_board.kestr3_systemcontrol.cpu0wait=1"},
                   [&, signal = signal](const std::string& output, pid_t process) {
                     if (sent || output.find("notify_running()") == std::string::npos) return;
                     sent = true;
                     kill(process, signal);
                   });
    EXPECT_EQ(result.status, status);
    EXPECT_NE(result.output.find("\nStopping simulation...\n\n"), std::string::npos) << result.output;
  }
  unsetenv("QN_SCX_VERBOSITY_LEVEL");
}

}  // namespace
}  // namespace scx
