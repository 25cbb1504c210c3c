// Command-line options that act on the processor without a debugger.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "foundations/socket_connection.h"
#include "foundations/test_folder.h"
#include "host/visualisation/test_display.h"
#include "runtime/program_runner.h"

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

struct Options : testing::Test {
  static scx::ProgramResult run(std::vector<std::string> arguments,
                                std::function<void(const std::string& output, pid_t process)> onOutput = {}) {
    arguments.insert(arguments.end(), {"-C", "zep_kalu2_board.telnetterminal0.start_telnet=0"});
    return scx::runProgram(std::move(arguments), std::move(onOutput));
  }
  static bool has(const scx::ProgramResult& result, const std::string& text) {
    return result.output.find(text) != std::string::npos;
  }

  const kt::TestFolder folder;
  const std::string hello = "firmware/hello.elf";
};

TEST_F(Options, DataGoesIntoMemoryAndComesOutAgain) {
  const std::string in = folder / "in", out = folder / "out";
  std::string data(10000, '\0');
  for (size_t i = 0; i < data.size(); ++i) data[i] = char(i * 7 >> 3);
  std::ofstream(in, std::ios::binary) << data;

  const auto result =
      run({hello, "--data", "cpu0=" + in + "@0x20010000", "--dump", out + "@Memory:0x20010000,10000"});
  EXPECT_EQ(result.status, 3) << result.output;
  EXPECT_EQ(kt::contentsOf(out), data);
}

TEST_F(Options, ACheckpointBringsMemoryBack) {
  const std::string in = folder / "in", out = folder / "out", checkpoint = folder / "checkpoint";
  fs::create_directory(checkpoint);
  const std::string data(5000, 'm');
  std::ofstream(in, std::ios::binary) << data;
  std::vector<std::string> save = {hello, "--save", checkpoint, "--simlimit", "0.000001"};
  std::vector<std::string> again = {hello, "--restore", checkpoint};
  const std::string addresses[] = {"0x20010800", "0x21010800"};  // the core's own memory, the board's
  for (const std::string& address : addresses) {
    save.insert(save.end(), {"--data", "cpu0=" + in + "@" + address});
    again.insert(again.end(), {"--dump", out + address + "@Memory:" + address + ",5000"});
  }
  const auto saved = run(save);
  EXPECT_EQ(saved.status, 0) << saved.output;
  EXPECT_FALSE(has(saved, "Hello"));

  const auto restored = run(again);
  EXPECT_EQ(restored.status, 3);
  EXPECT_TRUE(has(restored, "Hello"));
  EXPECT_FALSE(has(restored, "checkpoint")) << restored.output;
  EXPECT_NE(restored.errors.find("'" + hello + "' has no effect, because --restore"), std::string::npos);
  for (const std::string& address : addresses) EXPECT_TRUE(kt::contentsOf(out + address) == data) << address;

  const std::string damage = "{\"component\": ", damagedFile = checkpoint + "/SIMULATIONENGINE-root";
  std::ofstream(damagedFile) << damage;
  again.insert(again.end(), {"--save", checkpoint});
  const auto damaged = run(again);
  EXPECT_TRUE(has(damaged, "Simulation engine checkpoint did not restore correctly.")) << damaged.output;
  EXPECT_TRUE(has(damaged, "Error parsing JSON")) << damaged.output;
  EXPECT_EQ(kt::contentsOf(damagedFile), damage) << "nothing is saved over it";
}

/// Otherwise, the program would sleep forever, and nobody would know why.
TEST_F(Options, ACheckpointWarnsOfDevicesThatItLacks) {
  for (const auto& [program, warns] : {std::pair{"firmware/demo.elf", true}, {"firmware/flood.elf", false}}) {
    EXPECT_EQ(run({program, "--save", folder.path, "--simlimit", "0.001"}).status, 0);
    const auto restored = run({"--restore", folder.path, "--simlimit", "0.001"});
    EXPECT_EQ(restored.output.find("They start from reset") != std::string::npos, warns) << restored.output;
  }
}

TEST_F(Options, ARestoredProcessorWaitsIfTheBoardHoldsItNow) {
  const char* held[] = {"-C", "zep_kalu2_board.kestr3_systemcontrol.cpu0wait=1"};
  EXPECT_EQ(run({hello, "--save", folder.path, "--simlimit", "0.001", held[0], held[1]}).status, 0);
  EXPECT_TRUE(has(run({"--restore", folder.path}), "Hello"));
  EXPECT_FALSE(has(run({"--restore", folder.path, "--simlimit", "0.001", held[0], held[1]}), "Hello"));
}

TEST_F(Options, ABreakpointEndsARunWithoutADebugger) {
  for (const auto& [place, hits] :
       {std::pair{"0x10000000", true}, {"0:0x10000000", true}, {"1:0x10000000", false}}) {
    const auto result = run({hello, "--break", place});
    EXPECT_EQ(result.status, hits ? 0 : 3) << place;
    EXPECT_EQ(has(result, "Reason: Breakpoint at 0x10000000 has been reached."), hits) << result.output;
    EXPECT_EQ(has(result, "Hello"), !hits) << place;
  }
}

TEST_F(Options, AProgramThatWaitsForADebuggerTakesNoStepWhenItIsStopped) {
  bool sent = false;
  const auto result =
      scx::runProgram({hello, "--sorel-server", "-p"}, [&](const std::string& output, pid_t process) {
        if (sent || output.find("telnetterminal2") == std::string::npos) return;
        sent = true;
        kill(process, SIGINT);
      });
  EXPECT_EQ(result.status, 0);
  EXPECT_TRUE(has(result, "Stopping simulation..."));
  EXPECT_FALSE(has(result, "Hello")) << result.output;
}

TEST_F(Options, AFailedOptionFailsTheProgram) {
  const std::string empty = folder.path.string();
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"--list-instances", "-o", "/dev/full"}, "Failed to write output stream /dev/full"},
      {{"--log", "/nowhere/log", hello}, "--log: cannot open file for writing '/nowhere/log'"},
      {{"--dump", "/nowhere/dump@0x0,1"}, "Cannot open file '/nowhere/dump' to dump memory"},
      {{"--restore", empty, hello}, "There is no readable checkpoint in '" + empty + "'"},
      {{"--save", "/proc", "--simlimit", "0.000001", hello}, "checkpoint did not save correctly"},
      {{"-q", "--timelimit", "0.01", "firmware/demo.elf"}, "Reason: Run time has been exceeded."},
  };
  for (const auto& [arguments, complaint] : cases) {
    const auto result = run(arguments);
    EXPECT_NE((result.output + result.errors).find(complaint), std::string::npos)
        << complaint << " is missing in:\n"
        << result.output << result.errors;
    EXPECT_EQ(result.status, 1) << complaint;
  }
}

TEST_F(Options, AStoppedRunSaysWhetherItsResultsWereKept) {
  const std::pair<std::vector<std::string>, int> cases[] = {
      {{"--dump", "/nowhere/dump@0x0,1"}, 1},  // fails at the end
      {{"--break", "cpu7=0x0"}, 0},            // at the start
  };
  for (auto [arguments, status] : cases) {
    arguments.insert(arguments.end(), {"firmware/demo.elf", "-C", "zep_kalu2_board.UART0.out_file=-", "-C",
                                       "zep_kalu2_board.UART0.unbuffered_output=1"});
    bool sent = false;
    const auto result = run(arguments, [&](const std::string& output, pid_t process) {
      if (!sent && output.find("comes back.") != std::string::npos) sent = kill(process, SIGINT) == 0;
    });
    EXPECT_TRUE(has(result, "Error: ")) << result.output;
    EXPECT_EQ(result.status, status) << result.output;
  }
}

TEST_F(Options, ResultsAreKeptWhoeverReadsTheOutput) {
  const std::string key = folder / "key", idle = folder / "idle";
  const std::string checkpoint = folder / "checkpoint", dump = folder / "dump";
  std::ofstream(key) << "go";
  ASSERT_EQ(mkfifo(idle.c_str(), 0600), 0);
  const int reader = open(idle.c_str(), O_RDWR | O_CLOEXEC);  // never reads
  const std::string flood =
      "bin/kalu2 firmware/flood.elf -C zep_kalu2_board.telnetterminal0.start_telnet=0"
      " -C zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0"
      " -C zep_kalu2_board.UART0.out_file=- -C zep_kalu2_board.UART0.in_file='" +
      key + "' --save '" + checkpoint + "' --dump '" + dump + "@0x30000000,100' ";
  for (const std::string& output :
       {"--timelimit 0.5 >'" + idle + "'", "| head -n 1 >/dev/null"s, ">/dev/full"s}) {
    fs::create_directory(checkpoint);
    EXPECT_NE(std::system((flood + output).c_str()), -1);
    EXPECT_TRUE(fs::remove(dump)) << output;
    EXPECT_GT(fs::remove_all(checkpoint), 1u) << output;
  }
  close(reader);
}

TEST_F(Options, AFullDiskFailsTheProgram) {
  const std::string errors = folder / "errors";
  for (const std::string arguments :
       {"--list-instances", "--help", "firmware/atomics.elf --dump /nowhere/dump@0,1"}) {
    const int status = std::system(("./bin/kalu2 " + arguments + " >/dev/full 2>" + errors).c_str());
    EXPECT_EQ(WEXITSTATUS(status), 1) << arguments;
  }
  const std::string all = kt::contentsOf(errors);
  EXPECT_NE(all.find("Cannot open file '/nowhere/dump'"), std::string::npos) << all;
}

TEST_F(Options, SupervisorsCanLimitAllKindsOfMemoryToTheSameSize) {
  const auto fits = [](const std::string& limits) {
    return std::system((limits + " && ./bin/kalu2 --version >/dev/null 2>&1").c_str()) == 0;
  };
  if (!fits("ulimit -v 3500000")) GTEST_SKIP() << "with a sanitizer, the program needs more memory";
  EXPECT_TRUE(fits("ulimit -v 3500000 && ulimit -s 3500000"));
}

TEST_F(Options, AListingCanBeReadInPartWithoutAnError) {
  const std::string errors = folder / "errors";
  EXPECT_EQ(std::system(("(./bin/kalu2 --list-regs | head -n 1 >/dev/null) 2>" + errors).c_str()), 0);
  EXPECT_EQ(fs::file_size(errors), 0u);
}

TEST_F(Options, ListingsShareAFile) {
  const std::string file = folder / "lists";
  EXPECT_EQ(run({"--list-instances", "--list-memory", "-o", file}).status, 0);
  const std::string all = kt::contentsOf(file);
  EXPECT_NE(all.find("# Instances:"), std::string::npos);
  EXPECT_NE(all.find("## Memory space"), std::string::npos);
}

TEST_F(Options, TheParameterListingIsAConfigurationFile) {
  const auto listing = run({"--list-params"});
  const std::string file = folder / "settings";
  std::ofstream(file) << listing.output;
  EXPECT_TRUE(has(listing, "\nzep_kalu2_board.smsc_91c111.cache_size=8192 ")) << "the value in use";
  EXPECT_EQ(run({"-f", file, "--list-params"}).output, listing.output);
}

TEST_F(Options, AParameterCanBeMeantForEveryPlatform) {
  const std::string file = folder / "x", settings = folder / "settings";
  const std::string line = "*.zep_kalu2_board.UART0.out_file=" + file;
  std::ofstream(settings) << line;
  for (const auto& option : {std::pair{"-C", line}, std::pair{"-f", settings}}) {
    EXPECT_EQ(run({option.first, option.second, "firmware/interrupts.elf"}).status, 0);
    EXPECT_TRUE(fs::remove(file)) << option.first;
  }
}

TEST_F(Options, DataAreLoadedUpToTheEndOfTheMemory) {
  const std::string in = folder / "in", out = folder / "out";
  std::ofstream(in) << std::string(4096, 'd');
  const auto result = run(
      {hello, "--data", in + "@0x303FF800", "--dump", out + "@0x303FF800,1024"});  // the stack is at the end
  EXPECT_TRUE(has(result, "error writing to memory at address 0x30400000")) << result.output;
  EXPECT_EQ(kt::contentsOf(out), std::string(1024, 'd'));
}

TEST_F(Options, AWrongArgumentIsReportedAndTheRunContinues) {
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"--break", "cpu7=0x0"}, "\"cpu7\" not found, did you mean ZEP_KALU2_Ombra_DRX_710.cpu0?"},
      {{"--break", "10000030"}, "failed to set breakpoint at 0x98969e"},
      {{"--start", "cpu7=0x0"}, "target instance \"cpu7\" not found"},
      {{"--data", hello + "@lake:0x0"}, "memory space not found: 'lake'"},
      {{"--data", hello + "@0x6zz"}, "invalid address: '0x6zz'"},
      {{"--data", hello + "@99999999999g"}, "invalid address: '99999999999g'"},
      {{"--dump", (folder / "out") + "@lake:0x0,1"}, "memory space 'lake' is not found"},
      {{"-a", "cpu[=" + hello}, "Runaway"},
      {{"--log", "/dev/full"}, "--log: cannot write to '/dev/full'"},
  };
  for (auto [arguments, complaint] : cases) {
    arguments.insert(arguments.begin(), "firmware/atomics.elf");
    const auto result = run(arguments);
    EXPECT_TRUE(has(result, complaint)) << complaint << " is missing in:\n" << result.output;
    EXPECT_TRUE(has(result, "2000 and 2000"));
    EXPECT_EQ(result.status, 1) << complaint;
  }
}

TEST_F(Options, AWindowChangesNothingInARun) {
  const TestDisplay display;
  const auto result = run({hello});
  EXPECT_EQ(result.status, 3);
  EXPECT_TRUE(has(result, "Hello, world")) << result.output;
  EXPECT_EQ(result.errors, "");
}

TEST_F(Options, ADisplayThatNeverAnswersHoldsNobodyUp) {
  kt::SocketLoop display("display");
  const uint16_t port = display.listen(20000, 29999, kt::SocketLoop::ThisHost, [](const auto&) {});
  setenv("DISPLAY", ("127.0.0.1:" + std::to_string(port - 6000)).c_str(), 1);
  const auto result = run({hello});
  unsetenv("DISPLAY");
  EXPECT_EQ(result.status, 3);
  EXPECT_TRUE(has(result, "Hello, world")) << result.output;
}

TEST_F(Options, NothingIsLoadedFromTheWorkingDirectory) {
  std::ofstream(folder / "kalu2");  // a file with the name of the program
  fs::create_symlink(fs::absolute("bin/libkalu2base.so"), folder / "zurnrqmodel.so");
  const std::string there = "PATH=$PWD/bin:$PATH && cd " + folder.path.string();
  EXPECT_EQ(std::system((there + " && kalu2 --list-instances >/dev/null").c_str()), 0);
}

TEST_F(Options, TheRegisterListingIsConsistent) {
  const auto result = run({"--check-regs"});
  EXPECT_EQ(result.status, 0);
  EXPECT_TRUE(has(result, "## Register pc "));
  EXPECT_FALSE(has(result, "Error: ")) << result.output;
}

}  // namespace
