#include "host/terminal/telnet_terminal.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "foundations/socket_test_client.h"
#include "host/terminal/client_launcher.h"

namespace {

using Words = std::vector<std::string>;

TEST(TelnetTerminal, ConnectsASerialLineToAPort) {
  auto component = TelnetTerminal::type().instantiate(
      "board:telnetterminal0", nullptr,
      {{"start_port", "0x1518"}, {"mode", "raw"}, {"start_telnet", "0"}, {"quiet", "1"}});
  auto& terminal = static_cast<TelnetTerminal&>(*component);
  EXPECT_GE(terminal.getPort(), 0x1518);
  kt::SerialData uart;
  uart.connectTo(*terminal.lookupPort("serial"));

  EXPECT_EQ(uart.signalsGet(), 0x0E);
  uart.signalsSet(0xA5);
  EXPECT_EQ(uart.signalsGet(), 0xAE);
  EXPECT_EQ(uart.dataReceive(), 0x1000);

  kt::SocketTestClient client(terminal.getPort());
  uart.dataTransmit(0xFFFE);  // characters from 0x80 on are sign-extended
  EXPECT_EQ(client.receive(1), "\xFE");
  client.send("A");
  uint16_t got = 0x1000;
  while (got == 0x1000) got = uart.dataReceive();
  EXPECT_EQ(got, 'A');

  uart.dataTransmit('!');
  terminal.terminate();
  EXPECT_EQ(client.receiveAll(), "!");
}

TEST(TelnetTerminal, StartsOneTerminalProgramWhenTheTargetFirstUsesTheLine) {
  // The shell's own client shows that the program runs and gets port and title.
  auto component = TelnetTerminal::type().instantiate(
      "board:telnetterminal1", nullptr,
      {{"start_port", "5400"},
       {"mode", "raw"},
       {"quiet", "1"},
       {"terminal_command", "bash -c 'exec 3<>/dev/tcp/localhost/%port; echo $0 >&3; cat <&3' %title"}});
  kt::SerialData uart;
  uart.connectTo(*component->lookupPort("serial"));
  std::string got;
  while (got.find('\n') == got.npos) {
    const uint16_t value = uart.dataReceive();
    if (value != 0x1000) got += static_cast<char>(value);
  }
  EXPECT_EQ(got, "telnetterminal1\n");
  component->terminate();
}

TEST(TelnetTerminal, CommandKeepsItsWordsWhateverTheTitle) {
  setenv("DISPLAY", ":0", 1);
  const Words standard{"xterm", "-T", "a; b", "-e", "env", "telnet", "localhost", "5001"};
  EXPECT_EQ(terminalCommand("", 5001, "a; b"), standard);
  EXPECT_EQ(terminalCommand("myterm %title", 5001, "a; b"), standard);
  EXPECT_EQ(terminalCommand("myterm -p %port  -t \"%title %port\"", 5001, "a; b"),
            (Words{"myterm", "-p", "5001", "-t", "a; b %port"}));
  unsetenv("DISPLAY");
  EXPECT_EQ(terminalCommand("", 5001, "a"), Words{});
}

}  // namespace
