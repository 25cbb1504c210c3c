// How packets are read and written. All numbers in them have their highest byte first.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace UserNetProxy {

using Bytes = std::span<const uint8_t>;
using Address = uint32_t;  // IPv4, the first byte highest

/// A packet ends before it should. Whoever receives frames drops such a one.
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
  /// Writes over what is there.
  void setU16(size_t at, uint16_t value);

  size_t size() const { return bytes_.size(); }
  operator Bytes() const { return bytes_; }

 private:
  PacketBuffer& number(uint32_t value, size_t size);

  std::vector<uint8_t> bytes_;
};

/// The sum that IPv4 and the protocols above it put into their headers; 0 over data that contain a right one.
/// `start` is what other data have added.
uint16_t internetChecksum(Bytes data, uint32_t start = 0);

}  // namespace UserNetProxy
