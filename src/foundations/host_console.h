// The program's own standard input and output. The target's console uses them unless a client or a debugger
// takes over.
#pragma once

#include <optional>
#include <span>
#include <string_view>

namespace kt {

/// Writes all bytes, including zeros, without delay.
void writeToHostConsole(std::string_view bytes);

/// For the simulation thread: waits for input, and meanwhile serves clients, debuggers and the window.
/// Returns the number of characters: a line from a terminal, whatever is available from elsewhere, or 0 at
/// the end of the input. Returns nothing if the simulation has to stop first, or no longer needs the input.
std::optional<size_t> readFromHostConsole(std::span<char> buffer);

}  // namespace kt
