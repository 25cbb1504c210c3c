// Reads and writes packets. All numbers in them are big-endian.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace UserNetProxy {

using Bytes = std::span<const uint8_t>;
using Address = uint32_t;  // IPv4; the first byte is the highest

/// Thrown when a packet is too short. Its frame is then dropped.
struct DecodingFailure {};

/// Reads a packet from its start.
class Cursor {
 public:
  Cursor(Bytes bytes) : rest_(bytes) {}

  Bytes take(size_t size);
  uint8_t u8() { return static_cast<uint8_t>(number(1)); }
  uint16_t u16() { return static_cast<uint16_t>(number(2)); }
  uint32_t u32() { return number(4); }
  Bytes rest() const { return rest_; }

 private:
  uint32_t number(size_t size);

  Bytes rest_;
};

/// Builds a packet.
class PacketBuffer {
 public:
  PacketBuffer& u8(uint8_t value) { return number(value, 1); }
  PacketBuffer& u16(uint16_t value) { return number(value, 2); }
  PacketBuffer& u32(uint32_t value) { return number(value, 4); }
  PacketBuffer& append(Bytes bytes);
  PacketBuffer& zeros(size_t count);
  /// Overwrites two bytes.
  void setU16(size_t at, uint16_t value);

  size_t size() const { return bytes_.size(); }
  operator Bytes() const { return bytes_; }

 private:
  PacketBuffer& number(uint32_t value, size_t size);

  std::vector<uint8_t> bytes_;
};

/// The checksum in the headers of IPv4 and of the protocols above it. It is 0 if the data contain the correct
/// one. `start` is the sum of other data that it also covers.
uint16_t internetChecksum(Bytes data, uint32_t start = 0);

}  // namespace UserNetProxy
