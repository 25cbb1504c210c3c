// The program's own standard input and output, where a target's console leads when no client and no debugger
// takes part.
#pragma once

#include <optional>
#include <span>
#include <string_view>

namespace kt {

/// Writes bytes, zeros included, and doesn't keep them back.
void writeToHostConsole(std::string_view bytes);

/// For the simulation thread: waits for input, and meanwhile serves clients, debuggers and the window.
/// Returns how many characters came: a line from a terminal, what there is from elsewhere, 0 at the end;
/// nothing when the simulation is to stop first, or nobody wants it any more.
std::optional<size_t> readFromHostConsole(std::span<char> buffer);

}  // namespace kt
