// Starts a terminal program on the host that connects to a serial line.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "framework/socket_loop.h"

/// The words of the program's command line. `command` names it with "%port" and, optionally, "%title".
/// Without "%port" it is ignored, and an xterm with a telnet client serves, on hosts that have a display.
std::vector<std::string> terminalCommand(const std::string& command, uint16_t port, const std::string& title);

/// Starts the program in a session of its own, without a shell. The loop waits for its end. A program that
/// can't be started is no fault: the user can connect to the port by hand.
void launchClient(const std::vector<std::string>& words, kt::SocketLoop& loop);
