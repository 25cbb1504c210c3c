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

/// Gathers what the program prints, which comes character by character, into lines. At its other end may
/// stand a client's service, debuggers, and always the simulator's own standard input and output: each of
/// them is asked only when those before it have left the matter to it.
class Console {
 public:
  explicit Console(kt::Debuggers& debuggers) : debuggers_(debuggers) {}

  /// The service of a client. `output` answers whether it took the text, `input` how many characters there
  /// are, 0 at the end; nothing leaves it to the next. `hasInput` tells whether there is anything to ask for.
  std::function<bool(uint32_t stream, std::string_view text)> output;
  std::function<std::optional<size_t>(std::span<char> buffer)> input;
  std::function<bool()> hasInput;

  void write(uint32_t stream, std::string_view text);
  /// Hands out what has no line end yet.
  void flush();
  bool holdsText() const { return !text_.empty(); }

  /// Waits for input and returns how many characters came; 0 at its end, nothing if the simulation is to
  /// stop first, or nobody wants it any more.
  std::optional<size_t> read(std::span<char> buffer, const std::function<bool()>& isObsolete);

  /// Files are the debuggers': the number of an open one, or eslapi::kNone if nobody has it.
  uint32_t openFile(const std::string& name) { return debuggers_.appliOpen(name.c_str(), "rb"); }
  void closeFile(uint32_t file) { debuggers_.appliClose(file); }
  /// Returns how many bytes came; 0 at the end.
  size_t readFile(uint32_t file, std::span<char> buffer);

 private:
  void handOut(std::string_view text);
  bool tellDebuggers(std::string_view text);
  std::optional<size_t> askOthers(std::span<char> buffer);
  bool hasOthers() const;

  kt::Debuggers& debuggers_;
  std::string text_;
  uint32_t stream_ = 0;  // that the text belongs to
};

}  // namespace pexim
