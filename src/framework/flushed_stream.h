// Streams whose text goes somewhere as a whole when they are flushed: `error() << "lost " << n << std::endl`.
#pragma once

#include <functional>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kt {

/// What is still unflushed at the end is dropped.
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

/// A flushed text in pieces of at most `size` characters, cut at line ends, too. A line end is dropped, or
/// else begins the next piece. 0 leaves the text whole.
std::vector<std::string_view> cutIntoChunks(std::string_view text, size_t size, bool dropsLineEnds);

}  // namespace kt
