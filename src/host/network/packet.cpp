#include "host/network/packet.h"

namespace UserNetProxy {

Bytes Cursor::take(size_t size) {
  if (size > rest_.size()) throw DecodingFailure();
  const Bytes taken = rest_.first(size);
  rest_ = rest_.subspan(size);
  return taken;
}

uint32_t Cursor::number(size_t size) {
  uint32_t value = 0;
  for (const uint8_t byte : take(size)) value = value << 8 | byte;
  return value;
}

PacketBuffer& PacketBuffer::append(Bytes bytes) {
  bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
  return *this;
}

PacketBuffer& PacketBuffer::zeros(size_t count) {
  bytes_.resize(bytes_.size() + count);
  return *this;
}

PacketBuffer& PacketBuffer::number(uint32_t value, size_t size) {
  while (size-- > 0) bytes_.push_back(static_cast<uint8_t>(value >> 8 * size));
  return *this;
}

void PacketBuffer::setU16(size_t at, uint16_t value) {
  bytes_[at] = static_cast<uint8_t>(value >> 8);
  bytes_[at + 1] = static_cast<uint8_t>(value);
}

uint16_t internetChecksum(Bytes data, uint32_t start) {
  uint64_t sum = start;
  for (size_t i = 0; i + 1 < data.size(); i += 2) sum += data[i] << 8 | data[i + 1];
  if (data.size() % 2) sum += data.back() << 8;
  while (sum >> 16) sum = (sum & 0xFFFF) + (sum >> 16);
  return static_cast<uint16_t>(~sum);
}

}  // namespace UserNetProxy
