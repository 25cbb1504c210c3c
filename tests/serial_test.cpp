// The board's serial ports as people and scripts use them, with target programs that run on the whole
// platform.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <thread>

#include "foundations/socket_test_client.h"
#include "foundations/test_folder.h"
#include "runtime/program_runner.h"

namespace {

/// Runs a program with a client on its first serial port. Returns everything that the client has seen.
template <class Talk>
std::string talkTo(const char* program, Talk talk) {
  std::thread client;
  std::string seen;
  const scx::ProgramResult result = scx::runProgram(
      {"-q", "-C", "zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0", "-C",
       "zep_kalu2_board.telnetterminal0.mode=raw", "-C", "zep_kalu2_board.telnetterminal0.start_port=5500",
       "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0", "-C",
       "zep_kalu2_board.UART0.shutdown_on_eot=1", program},
      [&](const std::string& output, pid_t) {
        constexpr std::string_view listens = "telnetterminal0: Listening for serial connection on port ";
        const size_t place = output.find(listens);
        if (client.joinable() || place == output.npos) return;
        const int port = std::atoi(output.c_str() + place + listens.size());
        client = std::thread([&seen, port, talk] {
          kt::SocketTestClient socket(static_cast<uint16_t>(port));
          seen = talk(socket);
        });
      });
  EXPECT_EQ(result.status, 0) << result.output << result.errors;
  if (client.joinable()) client.join();
  return seen;
}

TEST(SerialPort, APersonTypesAndReads) {
  const std::string greeting = "Hello from the board. Whatever you type comes back.\r\n";
  EXPECT_EQ(talkTo("firmware/demo.elf",
                   [&](kt::SocketTestClient& terminal) {
                     std::string seen = terminal.receive(greeting.size());
                     terminal.send("hi");
                     seen += terminal.receive(2);
                     terminal.send("\4");  // the echo ends the run
                     return seen + terminal.receiveAll();
                   }),
            greeting + "hi\4");
}

TEST(SerialPort, ALongOutputArrivesToTheLastByte) {
  const std::string all = talkTo("firmware/flood.elf", [](kt::SocketTestClient& terminal) {
    terminal.send("!");
    return terminal.receiveAll();
  });
  ASSERT_EQ(all.size(), 200'000u);
  for (int i = 0; i < 20'000; ++i) ASSERT_EQ(std::atoi(all.c_str() + i * 10), i);
}

TEST(SerialPort, AScriptHoldsADialogue) {
  const kt::TestFolder folder;
  const std::string script = folder / "script";
  std::ofstream(script)
      << "##WaitForPrompt Hello from the board. Whatever you type comes back.\nfirst\nsecond";
  const scx::ProgramResult result =
      scx::runProgram({"-q", "-C", "zep_kalu2_board.UART0.in_file=" + script, "-C",
                       "zep_kalu2_board.UART0.out_file=-", "-C", "zep_kalu2_board.UART0.shutdown_tag=second",
                       "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0", "firmware/demo.elf"});
  EXPECT_EQ(result.status, 0) << result.errors;
  EXPECT_NE(result.output.find("comes back.\r\nfirst\nsecond"), std::string::npos) << result.output;
}

}  // namespace
