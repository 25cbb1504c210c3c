// The console of the program on the board.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "components/view/debuggers.h"

namespace pexim {

/// Gathers the characters that the program prints into lines. Output and requests for input go to the first
/// of these that takes them: a client's service, a debugger, and the simulator's own standard output and
/// input.
class Console {
 public:
  explicit Console(kt::Debuggers& debuggers) : debuggers_(debuggers) {}

  /// The service of a client, if there is one. `output` returns whether it took the text. `input` returns the
  /// number of characters, 0 at the end of the input, or nothing to leave the request to others. `hasInput`
  /// returns whether `input` has any input, or somebody to ask for it.
  std::function<bool(uint32_t stream, std::string_view text)> output;
  std::function<std::optional<size_t>(std::span<char> buffer)> input;
  std::function<bool()> hasInput;

  void write(uint32_t stream, std::string_view text);
  /// Prints the text that has no line end yet.
  void flush();
  bool holdsText() const { return !text_.empty(); }

  /// Waits for input and returns the number of characters, 0 at the end of the input. Returns nothing if the
  /// simulation has to stop first, or `isObsolete` becomes true.
  std::optional<size_t> read(std::span<char> buffer, const std::function<bool()>& isObsolete);

  /// Opens a file that a debugger provides. Returns its number, or eslapi::kNone if no debugger has it.
  uint32_t openFile(const std::string& name) { return debuggers_.appliOpen(name.c_str(), "rb"); }
  void closeFile(uint32_t file) { debuggers_.appliClose(file); }
  /// Returns the number of bytes read; 0 at the end of the file.
  size_t readFile(uint32_t file, std::span<char> buffer);

 private:
  void print(std::string_view text);
  bool tellDebuggers(std::string_view text);
  std::optional<size_t> askProviders(std::span<char> buffer);
  bool hasProvider() const;

  kt::Debuggers& debuggers_;
  std::string text_;
  uint32_t stream_ = 0;  // of `text_`
};

}  // namespace pexim
