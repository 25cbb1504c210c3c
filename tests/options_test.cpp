// Options of the command line that act on the processor without a debugger.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "framework/test_folder.h"
#include "host/visualisation/test_display.h"
#include "runtime/program_runner.h"

namespace {

namespace fs = std::filesystem;

struct Options : testing::Test {
  static scx::ProgramResult run(std::vector<std::string> arguments) {
    arguments.insert(arguments.end(), {"-q", "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0"});
    return scx::runProgram(std::move(arguments));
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
  std::ifstream dump(out, std::ios::binary);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(dump), {}), data);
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
  for (const std::string& address : addresses) {
    std::ifstream dump(out + address, std::ios::binary);
    EXPECT_TRUE(std::string(std::istreambuf_iterator<char>(dump), {}) == data) << address;
  }

  std::ofstream(checkpoint + "/SIMULATIONENGINE-root") << "{\"component\": ";
  const auto damaged = run(again);
  EXPECT_TRUE(has(damaged, "Simulation engine checkpoint did not restore correctly.")) << damaged.output;
  EXPECT_TRUE(has(damaged, "Error parsing JSON")) << damaged.output;
}

TEST_F(Options, ABreakpointEndsARunWithoutADebugger) {
  const auto result = run({hello, "--break", "0x10000000"});
  EXPECT_EQ(result.status, 0);
  EXPECT_FALSE(has(result, "Hello"));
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

TEST_F(Options, WhatCantBeDoneIsSaidAndTheRunGoesOn) {
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"--break", "cpu7=0x0"}, "\"cpu7\" not found, did you mean ZEP_KALU2_Ombra_DRX_710.cpu0?"},
      {{"--start", "cpu7=0x0"}, "target instance \"cpu7\" not found"},
      {{"--data", hello + "@lake:0x0"}, "memory space not found: 'lake'"},
      {{"--data", hello + "@0x6zz"}, "invalid address: '0x6zz'"},
      {{"--dump", (folder / "out") + "@lake:0x0,1"}, "memory space 'lake' is not found"},
      {{"-a", "cpu[=" + hello}, "Runaway"},
  };
  for (auto [arguments, complaint] : cases) {
    arguments.insert(arguments.begin(), hello);
    const auto result = run(arguments);
    EXPECT_TRUE(has(result, complaint)) << complaint << " is missing in:\n" << result.output;
    EXPECT_EQ(result.status, 3);
  }
}

TEST_F(Options, AWindowChangesNothingInARun) {
  const TestDisplay display;
  const auto result = run({hello});
  EXPECT_EQ(result.status, 3);
  EXPECT_TRUE(has(result, "Hello, world")) << result.output;
  EXPECT_EQ(result.errors, "");
}

TEST_F(Options, TheRegisterListingIsConsistent) {
  const auto result = run({"--check-regs"});
  EXPECT_EQ(result.status, 0);
  EXPECT_TRUE(has(result, "## Register pc "));
  EXPECT_FALSE(has(result, "Error: ")) << result.output;
}

}  // namespace
