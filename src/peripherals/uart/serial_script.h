// Types the contents of a file to the target.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "framework/file_descriptor.h"
#include "peripherals/uart/text_watch.h"

/// The file is typed as it stands. A line "##WaitForPrompt login: " isn't typed: the script goes on with the
/// next line as soon as the target has printed "login: ". The "##" can be any other text.
///
/// The file is read as the target takes it, so it may be a pipe or a terminal that somebody types into: what
/// hasn't come yet is waited for in simulated time.
class SerialScript {
 public:
  /// Starts at the beginning of the file; false when it can't be read. A pipe, which can't start again, goes
  /// on.
  bool open(const std::string& path, std::string escapeSequence);
  void close() { *this = {}; }
  /// Whether there is more to come. If not, the serial line is free for others.
  bool isActive() const { return file_ || awaitsPrompt_ || next_ < text_.size(); }
  /// The next character; nothing while the script waits.
  std::optional<uint8_t> read();
  /// Each character that the target prints.
  void watch(uint8_t printed);

 private:
  bool needsMore() const;
  bool readMore();
  bool hasNext();
  bool takeCommand();

  kt::FileDescriptor file_;  // until its end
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
