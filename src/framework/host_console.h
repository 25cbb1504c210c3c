// The program's own standard input and output, where a target's console leads when no client and no debugger
// takes part.
#pragma once

#include <optional>
#include <span>
#include <string_view>

namespace kt {

/// One for the process, and for its simulation thread.
class HostConsole {
 public:
  static HostConsole& instance();

  /// Writes bytes, zeros included, and doesn't keep them back.
  void write(std::string_view bytes);

  /// Waits for input, and meanwhile serves clients, debuggers and the window. Returns how many characters
  /// came: a line from a terminal, what there is from elsewhere, 0 at the end; nothing when the simulation is
  /// to stop first.
  std::optional<size_t> read(std::span<char> buffer);

 private:
  HostConsole() = default;
  void waitForInput();
};

}  // namespace kt
