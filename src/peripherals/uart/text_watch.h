// Finds a text in a stream of bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

/// After a byte that doesn't fit, the search starts again with the next one.
class TextWatch {
 public:
  void restart() { matched_ = 0; }
  /// Takes the next byte. Returns true if it completes the text.
  bool completes(std::string_view text, uint8_t byte) {
    const bool fits = matched_ < text.size() && static_cast<uint8_t>(text[matched_]) == byte;
    matched_ = fits ? matched_ + 1 : 0;
    return fits && matched_ == text.size();
  }

 private:
  size_t matched_ = 0;
};
