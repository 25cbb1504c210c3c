// The example client for scripts, on the whole platform.
#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include "runtime/program_runner.h"

namespace {

TEST(SorelClient, ControlsARunningProgram) {
  const std::string announcement = "Sorel server started listening to port ";
  std::string said;
  const scx::ProgramResult program = scx::runProgram(
      {"--sorel-server", "--print-port-number", "-a", "firmware/demo.elf",  //
       "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0", "-C", "zep_kalu2_board.UART0.out_file=-"},
      [&](const std::string& output, pid_t) {
        const size_t place = output.find(announcement);
        if (!said.empty() || place == std::string::npos || output.find('\n', place) == std::string::npos)
          return;
        const std::string port = std::to_string(std::stoi(output.substr(place + announcement.size())));
        FILE* client = popen(("python3 ../../tests/sorel_client.py " + port + " 2>&1").c_str(), "r");
        for (int character; (character = std::fgetc(client)) != EOF;) said += static_cast<char>(character);
        EXPECT_EQ(pclose(client), 0);
      });
  EXPECT_EQ(program.status, 0) << program.errors;
  EXPECT_NE(said.find("TALAX_UART_BaudDiv = 0x10\nMemory holds 0x1122334455667788\nStopped after "),
            std::string::npos)
      << said;
}

}  // namespace
