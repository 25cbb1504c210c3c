// Compiled target programs on the whole platform: what they print and how they end.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "foundations/test_folder.h"

namespace {

struct Outcome {
  std::string output;
  int exitCode;
};

/// Starts the program as a user does, as fast as the host can.
Outcome run(const std::string& arguments) {
  const std::string command =
      "./bin/kalu2 -q -C zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0 -C zep_kalu2_board.telnetterminal0.start_telnet=0 -C zep_kalu2_board.UART0.out_file=- -C zep_kalu2_board.UART0.unbuffered_output=1 " +
      arguments + " 2>&1";
  Outcome run;
  FILE* program = popen(command.c_str(), "r");
  for (int character; (character = std::fgetc(program)) != EOF;) run.output += static_cast<char>(character);
  const int status = pclose(program);
  run.exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  return run;
}

/// Quotes a path for the shell, whatever characters it has.
std::string quote(const std::string& path) { return "'" + path + "'"; }

struct Program {
  const char* arguments;
  const char* prints;
  int exitCode;
  friend void PrintTo(const Program& program, std::ostream* out) { *out << "kalu2 " << program.arguments; }
};

class ProgramTest : public testing::TestWithParam<Program> {};
INSTANTIATE_TEST_SUITE_P(
    Firmware, ProgramTest,
    testing::Values(Program{"firmware/hello.elf", "Hello, world\n", 3},
                    Program{"firmware/demo.elf --cyclelimit 100000", "Hello from the board.", 0},
                    Program{"firmware/interrupts.elf", "Sent by interrupts\r\n20 interrupts\n", 0},
                    Program{"firmware/interrupts.elf -C cpu0.NUMIRQ=33 --cyclelimit 100000",
                            "interrupt line 33 has no effect: NUMIRQ is 33", 0},
                    Program{"firmware/timers.elf", "10 wake-ups in 1000", 0},
                    Program{"firmware/system_timers.elf",
                            "Reset syndrome 1\n1 interrupt after 1000 us\nReset syndrome 5\n", 0},
                    Program{"firmware/ethernet.elf -C zep_kalu2_board.smsc_91c111.enabled=1",
                            "5 frames came back intact, with 5 interrupts\n", 0},
                    Program{"firmware/dma.elf",
                            "Equal, interrupts: 1, errors: 0\nDifferent, interrupts: 2, errors: 1\n", 0},
                    Program{"firmware/panel.elf --cyclelimit 2000000", "", 0},
                    Program{"firmware/touch.elf --cyclelimit 2000000", "", 0},
                    Program{"firmware/atomics.elf", "2000 and 2000\n", 0},
                    Program{"tests/programs/timing.elf", "", 0}, Program{"tests/programs/atomics.elf", "", 7},
                    Program{"tests/programs/atomics.elf -C zep_kalu2_board.stub0.enable_atomic_ops=1", "", 0},
                    Program{"tests/programs/reservation.elf", "", 0},
                    Program{"tests/programs/cplusplus.elf", "", 0},
                    Program{"tests/programs/variables.elf", "", 0},
                    Program{"tests/programs/shared_page.elf --timelimit 10", "", 0},
                    Program{"tests/programs/overflow.elf", ": the program has run out of stack", 1},
                    Program{"tests/programs/null_call.elf", "at 0x2a, value 0, last call at 0x1000", 1},
                    Program{"firmware/power.elf", "Start 1\nStart 2\nStart 3\n", 0},
                    Program{"tests/programs/power_interrupt.elf --simlimit 1", "Started again\n", 0},
                    Program{"firmware/security.elf", "20, 40, 40\n0, 50, 0, 60\n", 0},
                    Program{"processor/programs/O2/architecture.elf", "", 0},
                    Program{"processor/programs/O2/lockup.elf", "Started again\n", 0},
                    Program{"processor/programs/O2/negative.elf", "", 1},
                    Program{"bin/kalu2", "'bin/kalu2' is not for this processor", 1},
                    Program{"", "There is no program at 0x10000000", 1}));

TEST_P(ProgramTest, PrintsAndEndsAsItsSourceSays) {
  const Outcome result = run(GetParam().arguments);
  EXPECT_NE(result.output.find(GetParam().prints), std::string::npos) << result.output;
  EXPECT_EQ(result.exitCode, GetParam().exitCode);
}

TEST(Programs, StayAsTheyAreWhenTheNextOneDoesNotFit) {
  const kt::TestFolder folder;
  const std::string file = quote(folder / "large.elf");
  // The initial values of its variables now extend beyond the end of code memory.
  const std::string command =
      "riscv64-unknown-elf-objcopy --change-section-lma .data=0x103ffff0 firmware/timers.elf " + file;
  ASSERT_EQ(std::system(command.c_str()), 0);
  const Outcome result = run("--simlimit 1 firmware/hello.elf " + file);
  EXPECT_NE(result.output.find("needs memory at 0x10400000"), std::string::npos) << result.output;
  EXPECT_NE(result.output.find("Hello, world\n"), std::string::npos) << result.output;
}

TEST(Programs, TakeTheSameSimulatedTimeInEveryRun) {
  const auto instructions = [] {
    const std::string output = run("firmware/interrupts.elf --stat").output;
    const size_t end = output.find(" Inst)");
    return end == std::string::npos ? output
                                    : output.substr(output.rfind('(', end), end - output.rfind('(', end));
  };
  EXPECT_EQ(instructions(), instructions());
}

TEST(Programs, SeeEverythingAtTheSameTimesWhateverTheQuantum) {
  const auto moments = [](const std::string& quantum) {
    const Outcome result = run("tests/programs/moments.elf -M 1 -Q " + quantum);
    EXPECT_EQ(result.exitCode, 0);
    return result.output.substr(result.output.rfind('\n', result.output.size() - 2));
  };
  EXPECT_EQ(moments("10000"), moments("777"));
}

TEST(Programs, UseFastMemory) {
  const kt::TestFolder folder;
  const std::string file = folder / "fast.cfg";
  const auto runWith = [&](const std::string& lines) {
    std::ofstream(file) << lines;
    return run("firmware/atomics.elf --fast-ram " + quote(file) + " --save " + quote(folder.path));
  };
  for (const char* whose : {"D", "A"}) {
    const Outcome result = runWith(std::string("T\n+38000000 4000000\nM cpu0\n") + whose);
    EXPECT_NE(result.output.find("FastRAM: Slab ready 0x0038000000...003bffffff\n"), std::string::npos)
        << result.output;
    EXPECT_NE(result.output.find("2000 and 2000\n"), std::string::npos) << whose;
    EXPECT_EQ(result.output.find("The checkpoint lacks the memory") != std::string::npos, *whose == 'A');
  }
  const Outcome failed = runWith("+0 4000001\n");
  EXPECT_NE(failed.output.find("configuration failure in '" + file), std::string::npos) << failed.output;
  EXPECT_EQ(failed.exitCode, 1);
}

TEST(Programs, ContinueFromACheckpoint) {
  const kt::TestFolder folder;
  const Outcome first = run("firmware/timers.elf --stat --simlimit 0.0035 -s " + quote(folder.path));
  EXPECT_EQ(first.output.find("wake-ups"), std::string::npos) << first.output;
  const Outcome second = run("--stat -r " + quote(folder.path));
  EXPECT_NE(second.output.find("10 wake-ups in 1000"), std::string::npos) << second.output;
  EXPECT_EQ(second.exitCode, 0);

  // It was saved while it slept. Both parts together take as long as a whole run.
  const Outcome whole = run("firmware/timers.elf --stat");
  for (const char* label : {"Simulated time  ", "MIPS ("}) {
    const auto number = [label](const std::string& output) {
      return std::stod(output.substr(output.find_first_of("0123456789", output.find(label))));
    };
    EXPECT_NEAR(number(first.output) + number(second.output), number(whole.output), 1e-5) << label;
  }
}

TEST(Programs, ReadAndWriteTheProgramsOwnConsole) {
  const Outcome echo = run("processor/programs/O2/console.elf <<'END' 2>&1\none\n\n\xff END\nEND\nexit $? #");
  EXPECT_NE(echo.output.find(std::string("> one\n\n\xff END\na\0b", 16)), std::string::npos) << echo.output;
  EXPECT_EQ(echo.exitCode, 0);
  // A closed input is at its end. The program must not read what the simulator opens next.
  const Outcome closed = run("processor/programs/O2/console.elf -T 10 <&-");
  EXPECT_TRUE(closed.output.ends_with(std::string("> a\0b", 5))) << closed.output;
  EXPECT_EQ(closed.exitCode, 0);
}

TEST(Programs, StopWhileTheyWaitForInputAndAskAgain) {
  const kt::TestFolder folder;
  const std::string input = folder / "input";
  ASSERT_EQ(mkfifo(input.c_str(), 0600), 0);
  const int silentInput = open(input.c_str(), O_RDWR);
  const std::string output = quote(folder / "output");
  const Outcome stopped =
      run("processor/programs/O2/console.elf -s " + quote(folder.path) + " <" + quote(input) + " >" + output +
          " 2>&1 & until grep -q '^> ' " + output + "; do sleep 0.1; done; kill $!; wait $!; code=$?; cat " +
          output + "; exit $code #");
  close(silentInput);
  EXPECT_TRUE(stopped.output.ends_with("> ")) << stopped.output;  // it hasn't seen the end of its input
  EXPECT_EQ(stopped.exitCode, 2);
  const Outcome resumed = run("-r " + quote(folder.path) + " <<'END' 2>&1\none\nEND\nexit $? #");
  EXPECT_TRUE(resumed.output.ends_with(std::string("one\na\0b", 7))) << resumed.output;
  EXPECT_EQ(resumed.exitCode, 0);
}

/// Copies what is needed to build hello.c, as users do.
std::string copyFirmwareTo(const kt::TestFolder& folder) {
  const std::string copy = quote(folder.path);
  const std::string command =
      "cp -r ../../firmware/Makefile ../../firmware/support ../../firmware/hello.c " + copy;
  EXPECT_EQ(std::system(command.c_str()), 0);
  return copy;
}

/// The stack used to start beyond the end of the memory.
TEST(Programs, RunAtHigherAddressesNextToOthers) {
  const kt::TestFolder folder;
  const std::string copy = copyFirmwareTo(folder);
  const std::string move = R"(sed -i 's/ 0x\([13]\)0000000;/ 0x\10100000;/' )" + copy + "/support/board.ld";
  ASSERT_EQ(std::system((move + " && make -s -C " + copy).c_str()), 0);
  const Outcome result = run("--simlimit 1 --start 0x10100000 " + copy + "/build/hello.elf");
  EXPECT_TRUE(result.output.ends_with("Hello, world\n")) << result.output;
}

TEST(Programs, AreBuiltWithTheStrictWarningsOfCompanies) {
  const kt::TestFolder folder;
  const std::string flags = " CFLAGS='-Werror -Wpedantic -Wconversion -Wmissing-prototypes'";
  EXPECT_EQ(std::system(("make -s -C " + copyFirmwareTo(folder) + flags).c_str()), 0);
}

/// The linker only looks into a library for what is still missing, so the default handler must come last.
TEST(Programs, FindTheirInterruptHandlerInALibrary) {
  const kt::TestFolder folder;
  const std::string copy = copyFirmwareTo(folder);
  std::ofstream(folder / "hello.c") << "int main(void) { __builtin_trap(); }\n";
  std::ofstream(folder / "support/handler.c")
      << "__attribute__((aligned(4))) void trap(void) { __builtin_exit(7); }\n";
  const std::string build =
      "cd " + copy + " && make -s build/support/handler.c.o" +
      " && riscv64-unknown-elf-ar rc handler.a build/support/handler.c.o && make -s LDLIBS=handler.a";
  ASSERT_EQ(std::system(build.c_str()), 0);
  EXPECT_EQ(run(copy + "/build/hello.elf").exitCode, 7);
}

/// make used to take an earlier program for the new one, and to build only one of two files.
TEST(Programs, AreNotBuiltWithoutTheirLibrariesOrFromTwoFiles) {
  const kt::TestFolder folder;
  const std::string copy = copyFirmwareTo(folder), log = quote(folder / "log");
  ASSERT_EQ(std::system(("mkdir " + copy + "/build && touch " + copy + "/build/hello.elf").c_str()), 0);
  const auto refusal = [&](const std::string& setting) {
    EXPECT_NE(std::system(("LC_ALL=C make -n -C " + copy + " " + setting + " >" + log + " 2>&1").c_str()), 0);
    return kt::contentsOf(folder / "log");
  };
  const std::string library = refusal("LDLIBS=missing.a");
  EXPECT_NE(library.find("'missing.a'"), std::string::npos) << library;
  ASSERT_EQ(std::system(("touch " + copy + "/hello.cpp").c_str()), 0);
  const std::string twice = refusal("");
  EXPECT_NE(twice.find("hello.c or hello.cpp"), std::string::npos) << twice;
}

/// make used to keep the earlier program.
TEST(Programs, AreRebuiltWhenTheirFileIsRenamed) {
  const kt::TestFolder folder;
  const std::string copy = copyFirmwareTo(folder), make = "make -s -C " + copy;
  ASSERT_EQ(std::system((make + " && mv " + copy + "/hello.c " + copy + "/hello.cc").c_str()), 0);
  EXPECT_NE(std::system((make + " --question").c_str()), 0);
}

}  // namespace
