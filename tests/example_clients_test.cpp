// The example clients for scripts and debuggers, on the whole platform.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "runtime/program_runner.h"

namespace {

/// Runs the program with a debug server, and starts a client when the server has printed its port.
scx::ProgramResult runWithClient(const std::string& client, std::vector<std::string> arguments,
                                 std::string& said, const std::string& clientArguments = "") {
  const std::string announcement = "server started listening to port ";
  arguments.insert(arguments.end(),
                   {"--print-port-number", "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0"});
  return scx::runProgram(arguments, [&](const std::string& output, pid_t program) {
    const size_t place = output.find(announcement);
    if (!said.empty() || place == std::string::npos || output.find('\n', place) == std::string::npos) return;
    const std::string port = std::to_string(std::stoi(output.substr(place + announcement.size())));
    const std::string command =
        "python3 ../../tests/" + client + " " + port + " " + clientArguments + " 2>&1";
    FILE* process = popen(command.c_str(), "r");
    for (int character; (character = std::fgetc(process)) != EOF;) said += static_cast<char>(character);
    if (pclose(process) == 0) return;
    ADD_FAILURE() << said;
    kill(program, SIGTERM);  // the client can't end it now
  });
}

TEST(ExampleClients, ControlARunningProgramThroughSorel) {
  std::string said;
  const auto program = runWithClient(
      "sorel_client.py",
      {"--sorel-server", "-a", "firmware/demo.elf", "-C", "zep_kalu2_board.UART0.out_file=-"}, said);
  EXPECT_EQ(program.status, 0) << program.errors;
  EXPECT_NE(said.find("TALAX_UART_BaudDiv = 0x10\nMemory holds 0x1122334455667788\nStopped at 0x1"),
            std::string::npos)
      << said;
}

TEST(ExampleClients, LoadSteerAndAnswerAProgramThroughSorel) {
  std::string said;
  const auto program =
      runWithClient("sorel_services.py",
                    {"--sorel-server", "-C", "zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0"}, said,
                    "tests/programs/questions.elf");
  EXPECT_EQ(program.status, 0) << program.errors;
  EXPECT_EQ(said, "All answered\n");
}

TEST(ExampleClients, RunAProgramThroughKUMO) {
  std::string said;
  const auto program = runWithClient("kumo_client.py", {"--kumo-server", "firmware/hello.elf"}, said);
  EXPECT_EQ(program.status, 3) << program.errors;
  EXPECT_EQ(said, "The program starts at 0x10000000\nMode 1\nHello, world\nMode 0\n");
  EXPECT_EQ(program.output.find("Hello"), std::string::npos) << "only the debugger shows it";
}

TEST(ExampleClients, TellWhichLinesNeverRan) {
  std::string said;
  const auto program = runWithClient("coverage.py", {"--sorel-server", "firmware/power.elf"}, said,
                                     "firmware/power.elf firmware/power.c");
  EXPECT_EQ(program.status, 0) << program.errors;
  EXPECT_EQ(said, "firmware/power.c: lines [22] never ran\n") << "as its source says";
}

/// Runs a script with the class `Board`, as users' tests have it.
void runTest(const std::string& script) {
  const std::string start = "PYTHONPATH=../../tests BUILD=. python3 -c 'from demo_test import CPU, Board\n";
  EXPECT_EQ(std::system((start + script + "'").c_str()), 0) << script;
}

TEST(ExampleClients, FindFunctionsAndVariablesByName) {
  runTest(R"python(
board = Board("tests/programs/cplusplus.elf")
name = "main::{lambda(_Unwind_Context*, void*)#1}::_FUN"
assert board.address(name) == board.address(name + "(_Unwind_Context*, void*)")

board = Board("tests/programs/variables.elf")
letter = board.address("letter") & ~7
board.sorel.call(CPU, "memory_write", spaceId=0, address=letter, byteWidth=8, count=1, data=[0x0505050505050505])
assert board.variable("letter") == 5, "it has eight bits"
)python");
}

TEST(ExampleClients, RunAProgramToItsEnd) {
  runTest(R"python(
board = Board("firmware/hello.elf")
hits = board.sorel.call(CPU, "event_getEventSource", name="SOREL_BREAKPOINT_HIT")["evSrcId"]
board.sorel.call(CPU, "eventStream_create", evSrcId=hits, ecInstId=board.sorel.own_id, syncEc=True)
board.sorel.call(CPU, "breakpoint_set", type="code", dontStop=True, spaceId=0, address=board.address("main"))
board.run()
assert board.wait() == 3
assert len(board.sorel.events) == 1, "the program waited until this script had heard of it"
assert board.printed == ["Hello, world\n"], "without the port numbers, which differ"
)python");
}

TEST(ExampleClients, SayWhyAProgramHasEnded) {
  runTest(R"python(
import contextlib, io
with contextlib.redirect_stderr(io.StringIO()) as errors:
    board = Board("tests/programs/null_call.elf")
    board.run()
    board.wait()
assert errors.getvalue().startswith("Trap 0x2 at 0x2a"), errors.getvalue()
)python");
}

TEST(ExampleClients, StopABoardWithoutChangingItsTimes) {
  runTest(R"python(
def moments(*steps):
    board = Board("tests/programs/moments.elf", "-M", "1")
    for cycles in steps:
        board.run(cycles)
    board.run()
    assert board.wait() == 0
    return board.printed[-1]

assert moments() == moments(*[9999] * 500)
)python");
}

TEST(ExampleClients, EndABoardWithoutReadingAllEvents) {
  runTest(R"python(
import time
board = Board("tests/programs/polling.elf")
updates = board.sorel.call(CPU, "event_getEventSource", name="REGISTER_UPDATE")["evSrcId"]
board.sorel.call(CPU, "eventStream_create", evSrcId=updates, ecInstId=board.sorel.own_id)
board.run()
time.sleep(0.3)
start = time.time()
board.end()
assert time.time() - start < 4, "the board waited for this script"
)python");
}

TEST(ExampleClients, WaitForAPromptAtASerialPort) {
  runTest(R"python(
board = Board("firmware/demo.elf")
board.run()
board.serial.readline()
text = b"some text" * 20
for _ in range(50):
    board.serial.write(text + b">")
    assert board.read_until(b">") == text + b">"
)python");
}

TEST(ExampleClients, TestTheDemo) { EXPECT_EQ(std::system("BUILD=. python3 ../../tests/demo_test.py"), 0); }

}  // namespace
