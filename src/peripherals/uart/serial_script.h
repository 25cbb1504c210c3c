// Types the contents of a file to the target.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "foundations/file_descriptor.h"
#include "peripherals/uart/text_watch.h"

/// The file is typed unchanged, except for lines such as "##WaitForPrompt login: ". They make the script wait
/// until the target has printed "login: ". The "##" can be any other text.
///
/// The file is only read as fast as the target takes it, so it may be a pipe, or a terminal that somebody
/// types into. Simulated time passes while the script waits for more.
class SerialScript {
 public:
  /// Starts at the beginning of the file. Returns false if it can't be read. A pipe can't start again: if it
  /// is open already, the script continues.
  bool open(const std::string& path, std::string escapeSequence);
  void close() { *this = {}; }
  /// Whether there may be more to type. If not, the target gets its input from the serial line.
  bool isActive() const { return file_ || awaitsPrompt_ || next_ < text_.size(); }
  /// Returns the next character, or nothing while the script waits.
  std::optional<uint8_t> read();
  /// Must be called with each character that the target prints.
  void watch(uint8_t printed);

 private:
  bool needsMore() const;
  bool readMore();
  bool hasNext();
  bool takeCommand();

  kt::FileDescriptor file_;  // closed at its end
  std::string path_;
  bool canStartAgain_ = true;
  std::string text_;  // the part that is being typed
  std::string escapeSequence_;
  size_t next_ = 0;
  bool atLineStart_ = true;
  bool skipsBlanks_ = false;  // those after a command
  bool awaitsPrompt_ = false;
  std::string prompt_;
  TextWatch promptWatch_;
};
