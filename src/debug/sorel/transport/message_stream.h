// The protocol of one connection: the opening handshake, and the conversion between bytes and messages.
//
// A client starts with one of
//   CONNECT / SorelRpc/1.0     then frames "SorelJson:<length>:<text>\n" or "SorelU64Json:<length><words>\n"
//   POST / HTTP/1.1            each request and answer is JSON in an HTTP body
//   GET / HTTP/1.1             with a WebSocket upgrade; messages are JSON in text or words in binary frames
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "debug/sorel/u64json.h"

namespace sorel {

/// The longest message that a peer may send.
constexpr uint64_t kMaxMessageBytes = 0x10400000;

class MessageStream {
 public:
  enum class Format { U64Json = 0, Json = 2, Http = 3, WebSocketU64Json = 4, WebSocketJson = 5 };

  std::function<void(Words)> onMessage;          // well-formed
  std::function<void(std::string)> onReply;      // bytes to send that belong to the protocol itself
  std::function<void()> onClose;                 // the peer is to be disconnected after the last reply
  std::function<void(std::string)> onComplaint;  // one line for the log

  /// What `onInfo` reports: 1 the handshake, 2 also the text that is sent, 3 also the text that is received.
  unsigned verbosity = 0;
  std::function<void(const std::string&)> onInfo;

  /// For the client's side: returns what to send first. The server's answer then determines the format.
  std::string openAsClient();

  /// Handles everything in the input that is complete, and removes it. Returns the length that the input must
  /// reach before it makes sense to call this again.
  size_t take(std::string& input);

  bool isOpen() const { return state_ == State::Open; }
  /// A message in the format that the peer expects.
  std::string frame(WordSpan message, bool splitNumbers) const;

 private:
  enum class State { Handshake, ClientHandshake, Open, Closed };

  // Each handles one item: it removes what it has used from the front of the input and returns 0, or returns
  // the length of input that it needs.
  size_t takeHandshake(std::string_view& input);
  size_t takeClientHandshake(std::string_view& input);
  size_t takeFrame(std::string_view& input);
  size_t takeHttp(std::string_view& input);
  size_t takeWebSocket(std::string_view& input);

  size_t skipGarbage(std::string_view& input, std::initializer_list<std::string_view> starts);
  void refuse(std::string reply);
  void logInfo(unsigned level, std::string_view what, std::string_view text) const;
  void closeWebSocket(const char* reason);
  /// Returns the kind of the message, or nothing if the text isn't one.
  std::optional<MessageKind> receiveJson(std::string_view text);
  void receiveWords(std::string_view bytes);

  State state_ = State::Handshake;
  Format format_ = Format::Json;
  bool skipping_ = false;  // garbage that has already been reported
  std::string message_;    // of a WebSocket: its fragments so far
  int messageOpcode_ = -1;
};

}  // namespace sorel
