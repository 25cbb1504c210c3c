// WebSocket frames (RFC 6455), and the two encodings that the handshake needs.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace sorel {

struct WebSocketFrame {
  enum Opcode : uint8_t { Continuation = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };

  bool final = true;
  uint8_t opcode = Text;
  std::string payload;

  /// The length of the frame at the front, or nothing if its header is incomplete.
  static std::optional<uint64_t> sizeOf(std::string_view bytes);
  /// The frame at the front, unmasked. It must be complete.
  static WebSocketFrame parse(std::string_view bytes);
  /// As a server sends it, without a mask.
  std::string serialize() const;
};

std::array<uint8_t, 20> sha1(std::string_view bytes);
std::string base64Encode(std::string_view bytes);

/// The server's answer to a client's "Sec-WebSocket-Key".
std::string webSocketAcceptKey(std::string_view key);

}  // namespace sorel
