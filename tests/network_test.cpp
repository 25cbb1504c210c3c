// A target program on the whole platform reaches a server on this host.
#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "foundations/socket_connection.h"
#include "foundations/socket_test_client.h"
#include "runtime/program_runner.h"

namespace {

TEST(Network, ATargetProgramGetsAnAddressAndTalksToAServerOfTheHost) {
  const uint32_t host = kt::hostAddress();
  if (!host) GTEST_SKIP() << "this host has no network";
  std::string heard;
  kt::SocketLoop loop("server");
  const uint16_t port = loop.listen(0, 0, host, [&heard](auto connection) {
    connection->onData = [&heard, self = connection.get()] {
      heard += self->input;
      self->input.clear();
      self->send("Hello, board\n");
      self->close();
    };
  });

  std::thread person;
  const scx::ProgramResult result = scx::runProgram(
      {"-q", "-C", "zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0", "-C",
       "zep_kalu2_board.telnetterminal0.mode=raw", "-C", "zep_kalu2_board.telnetterminal0.start_port=5700",
       "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0", "-C", "zep_kalu2_board.smsc_91c111.enabled=1",
       "-C", "zep_kalu2_board.hostbridge.userNetworking=1", "firmware/network.elf"},
      [&](const std::string& output, pid_t) {
        constexpr std::string_view listens = "telnetterminal0: Listening for serial connection on port ";
        const size_t place = output.find(listens);
        if (person.joinable() || place == output.npos || output.find("gateway") == output.npos) return;
        const int terminal = std::atoi(output.c_str() + place + listens.size());
        person = std::thread([terminal, host, port] {
          kt::SocketTestClient socket(static_cast<uint16_t>(terminal));
          socket.send(inet_ntoa({htonl(host)}) + (":" + std::to_string(port)) + "\n");
          socket.receiveAll();
        });
      });
  if (person.joinable()) person.join();
  EXPECT_EQ(result.status, 0) << result.errors;
  EXPECT_EQ(heard, "Hello, server\n");
  EXPECT_NE(result.output.find("My address is 172.20.51.1\nThe gateway answers\n"
                               "The first serial port waits for the address and port of a server\n"
                               "Hello, board\n"),
            std::string::npos)
      << result.output;
}

}  // namespace
