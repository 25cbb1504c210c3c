// Streams that deliver their text as a whole when they are flushed: `error() << "lost " << n << std::endl`.
#pragma once

#include <functional>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kt {

/// Text that was never flushed is dropped.
class FlushedStream final : private std::stringbuf, public std::ostream {
 public:
  explicit FlushedStream(std::function<void(const std::string& text)> deliver)
      : std::stringbuf(std::ios::out), std::ostream(this), deliver_(std::move(deliver)) {}

 private:
  int sync() override {
    const std::string text(view());
    std::stringbuf::str("");
    deliver_(text);
    return 0;
  }

  const std::function<void(const std::string&)> deliver_;
};

/// Cuts a flushed text into pieces of at most `size` characters, and at line ends. A line end is dropped, or
/// starts the next piece. If `size` is 0, the text stays whole.
std::vector<std::string_view> cutIntoChunks(std::string_view text, size_t size, bool dropsLineEnds);

}  // namespace kt
