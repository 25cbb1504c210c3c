#include "debug/kumo/packet.h"

#include <algorithm>

namespace kumo {

PacketWriter& PacketWriter::text(std::string_view text, size_t bound, bool ended) {
  text = text.substr(0, std::min(text.find('\0'), ended ? bound - 1 : bound));
  bytes_ += text;
  if (text.size() < bound) bytes_ += '\0';
  return *this;
}

void PacketWriter::texts(const eslapi::KUMORegSymbols_t& symbols) {
  put(symbols.numSymbols);
  for (uint32_t i = 0; i < symbols.numSymbols; ++i) text(symbols.symbols[i]);
}

std::string_view PacketReader::bytes(size_t size) {
  if (size > rest_.size()) throw BadPacket("a packet ends too early");
  const std::string_view bytes = rest_.substr(0, size);
  rest_.remove_prefix(size);
  return bytes;
}

std::string_view PacketReader::text(size_t bound) {
  const size_t length = rest_.substr(0, bound).find('\0');
  if (length == rest_.npos) return bytes(bound);
  return bytes(length + 1).substr(0, length);
}

std::string_view PacketReader::countedText() {
  const std::string_view text = bytes(get());
  return text.substr(0, text.find('\0'));
}

}  // namespace kumo
