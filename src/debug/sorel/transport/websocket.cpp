#include "debug/sorel/transport/websocket.h"

#include <bit>

namespace sorel {

namespace {

template <size_t Size>
uint64_t bigEndian(std::string_view bytes) {
  uint64_t value = 0;
  for (size_t i = 0; i < Size; ++i) value = value << 8 | static_cast<uint8_t>(bytes[i]);
  return value;
}

std::string toBigEndian(uint64_t value, size_t size) {
  std::string bytes(size, '\0');
  for (size_t i = size; i-- > 0; value >>= 8) bytes[i] = static_cast<char>(value);
  return bytes;
}

struct Header {
  size_t size;
  uint64_t payload;
  bool masked;
};

std::optional<Header> headerOf(std::string_view bytes) {
  if (bytes.size() < 2) return std::nullopt;
  Header header{2, static_cast<uint64_t>(bytes[1] & 0x7F), (bytes[1] & 0x80) != 0};
  const size_t longLength = header.payload == 126 ? 2 : header.payload == 127 ? 8 : 0;
  header.size += longLength + (header.masked ? 4 : 0);
  if (bytes.size() < header.size) return std::nullopt;
  if (longLength == 2) header.payload = bigEndian<2>(bytes.substr(2));
  if (longLength == 8) header.payload = bigEndian<8>(bytes.substr(2));
  return header;
}

}  // namespace

std::optional<uint64_t> WebSocketFrame::sizeOf(std::string_view bytes) {
  const std::optional<Header> header = headerOf(bytes);
  if (!header) return std::nullopt;
  return header->payload > UINT64_MAX - header->size ? UINT64_MAX : header->size + header->payload;
}

WebSocketFrame WebSocketFrame::parse(std::string_view bytes) {
  const Header header = *headerOf(bytes);
  WebSocketFrame frame{(bytes[0] & 0x80) != 0, static_cast<uint8_t>(bytes[0] & 0x0F),
                       std::string(bytes.substr(header.size, header.payload))};
  if (header.masked) {
    const std::string_view key = bytes.substr(header.size - 4, 4);
    for (size_t i = 0; i < frame.payload.size(); ++i) frame.payload[i] ^= key[i % 4];
  }
  return frame;
}

std::string WebSocketFrame::serialize() const {
  const size_t size = payload.size();
  std::string bytes{static_cast<char>((final ? 0x80 : 0) | opcode)};
  if (size <= 125) {
    bytes += static_cast<char>(size);
  } else if (size <= 0xFFFF) {
    bytes += '\x7E' + toBigEndian(size, 2);
  } else {
    bytes += '\x7F' + toBigEndian(size, 8);
  }
  return bytes + payload;
}

std::array<uint8_t, 20> sha1(std::string_view bytes) {
  std::string padded(bytes);
  padded += '\x80';
  padded.append((120 - padded.size() % 64) % 64, '\0');
  padded += toBigEndian(bytes.size() * 8, 8);

  std::array<uint32_t, 5> state{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  for (size_t block = 0; block < padded.size(); block += 64) {
    uint32_t w[80];
    for (int i = 0; i < 16; ++i)
      w[i] = static_cast<uint32_t>(bigEndian<4>(std::string_view(padded).substr(block + 4 * i)));
    for (int i = 16; i < 80; ++i) w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
    auto [a, b, c, d, e] = state;
    for (int i = 0; i < 80; ++i) {
      uint32_t f = i < 20   ? ((b & c) | (~b & d)) + 0x5A827999
                   : i < 40 ? (b ^ c ^ d) + 0x6ED9EBA1
                   : i < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC
                            : (b ^ c ^ d) + 0xCA62C1D6;
      uint32_t next = std::rotl(a, 5) + f + e + w[i];
      e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
    }
    const uint32_t mixed[] = {a, b, c, d, e};
    for (int i = 0; i < 5; ++i) state[i] += mixed[i];
  }
  std::array<uint8_t, 20> digest;
  for (int i = 0; i < 20; ++i) digest[i] = static_cast<uint8_t>(state[i / 4] >> (24 - i % 4 * 8));
  return digest;
}

std::string base64Encode(std::string_view bytes) {
  constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string text;
  for (; !bytes.empty(); bytes.remove_prefix(std::min<size_t>(3, bytes.size()))) {
    std::string group(bytes.substr(0, 3));
    const size_t digits = group.size() + 1;
    group.resize(3);
    const uint64_t bits = bigEndian<3>(group);
    for (size_t i = 0; i < 4; ++i) text += i < digits ? kAlphabet[bits >> (18 - 6 * i) & 0x3F] : '=';
  }
  return text;
}

std::string webSocketAcceptKey(std::string_view key) {
  const auto digest = sha1(std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11");
  return base64Encode(std::string_view(reinterpret_cast<const char*>(digest.data()), digest.size()));
}

}  // namespace sorel
