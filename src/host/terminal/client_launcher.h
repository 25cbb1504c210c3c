// Starts a terminal program on the host that connects to a serial line.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "foundations/socket_loop.h"

/// The words of the program's command line. `command` must contain "%port", and can contain "%title". Without
/// "%port", it is ignored, and an xterm with a telnet client is used on hosts that have a display.
std::vector<std::string> terminalCommand(const std::string& command, uint16_t port, const std::string& title);

/// Starts the program in its own session, without a shell. The loop waits for its end. It isn't an error if
/// the program can't be started: the user can connect to the port by hand.
void launchClient(const std::vector<std::string>& words, kt::SocketLoop& loop);
