// Messages about the work of the KUMO server. Environment variables enable them.
#pragma once

namespace kumo {

enum class Topic {
  Connections,  // KUMO_COMM_LOG: 1 for errors of connections, 2 for everything that happens on them
  Packets,      // KUMO_CALL_DEBUG: callbacks and their answers
  Server,       // KMQSERVER_DEBUG: the server as a whole
  Requests,     // KMQCONNSERVER_DEBUG: requests of debuggers that haven't chosen a target
};

/// The level that the topic's variable sets, or 0.
int levelOf(Topic topic);

/// Prints a line if the topic's level is at least `level`.
[[gnu::format(printf, 3, 4)]] void trace(Topic topic, int level, const char* format, ...);

/// Prints an error of a connection to stderr, with the system's last error. Level 0 is always shown.
[[gnu::format(printf, 2, 3)]] void complain(int level, const char* format, ...);

}  // namespace kumo
