#include "foundations/flushed_stream.h"

namespace kt {

std::vector<std::string_view> cutIntoChunks(std::string_view text, size_t size, bool dropsLineEnds) {
  if (size == 0) return {text};
  std::vector<std::string_view> chunks;
  size_t start = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool isLineEnd = text[i] == '\n';
    if (isLineEnd && dropsLineEnds) {
      chunks.push_back(text.substr(start, i - start));
      start = i + 1;
    } else if (i - start == size || (isLineEnd && i > start)) {
      chunks.push_back(text.substr(start, i - start));
      start = i;
    }
  }
  chunks.push_back(text.substr(start));
  return chunks;
}

}  // namespace kt
