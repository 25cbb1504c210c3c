// What this room tells of its work when a variable of the environment asks for it.
#pragma once

namespace kumo {

enum class Topic {
  Connections,  // KUMO_COMM_LOG: 1 for faults of connections, 2 for all that happens on them
  Packets,      // KUMO_CALL_DEBUG: callbacks and their answers
  Server,       // KMQSERVER_DEBUG: the server as a whole
  Requests,     // KMQCONNSERVER_DEBUG: requests of debuggers that haven't chosen a target
};

/// 0 unless the topic's variable is set.
int levelOf(Topic topic);

/// Prints a line if the topic's level is at least `level`.
[[gnu::format(printf, 3, 4)]] void trace(Topic topic, int level, const char* format, ...);

/// The same for a fault of a connection: on the error stream, with the system's last error. Level 0 is always
/// shown.
[[gnu::format(printf, 2, 3)]] void complain(int level, const char* format, ...);

}  // namespace kumo
