#include "debug/sorel/transport/message_stream.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <utility>

#include "debug/sorel/json_text.h"
#include "debug/sorel/transport/websocket.h"
#include "foundations/text.h"

namespace sorel {

namespace {

constexpr std::string_view kJsonPrefix = "SorelJson:";
constexpr std::string_view kU64JsonPrefix = "SorelU64Json:";
constexpr std::string_view kEndOfHeader = "\r\n\r\n";
constexpr size_t kMaxHeaderBytes = 64 << 10;

uint32_t bit(MessageStream::Format format) { return 1u << static_cast<uint32_t>(format); }

/// The header of a request or an answer: the start line and the fields.
struct Header {
  std::vector<std::string_view> start;
  std::vector<std::string_view> lines;

  explicit Header(std::string_view text) : lines(kt::split(text, '\n')) {
    if (lines.empty()) return;
    start = kt::split(kt::trim(lines[0]), ' ', 2);
    lines.erase(lines.begin());
  }

  /// The values of all fields with this name.
  std::vector<std::string_view> all(std::string_view name) const {
    std::vector<std::string_view> values;
    for (const std::string_view line : lines) {
      const size_t colon = line.find(':');
      if (colon != std::string_view::npos && kt::equalsIgnoreCase(kt::trim(line.substr(0, colon)), name))
        values.push_back(kt::trim(line.substr(colon + 1)));
    }
    return values;
  }
  /// The value of the first field with this name, or an empty text.
  std::string_view operator[](std::string_view name) const {
    const auto values = all(name);
    return values.empty() ? std::string_view() : values.front();
  }
  /// The formats that the peer offers, one bit for each.
  uint32_t formats() const {
    using enum MessageStream::Format;
    if (start[0] == "POST") return bit(Http);
    if (start[0] != "GET")
      return listed("Supported-Formats", {{"SorelU64Json", U64Json},
                                          {"SorelCbor", U64Json},
                                          {"SorelJson", Json},
                                          {"JsonRpcOverHttp", Http}});
    const bool upgrades =
        kt::equalsIgnoreCase((*this)["Upgrade"], "websocket") && !(*this)["Sec-WebSocket-Key"].empty();
    return !upgrades ? 0
                     : listed("Sec-WebSocket-Protocol",
                              {{"SorelU64Json", WebSocketU64Json}, {"SorelJson", WebSocketJson}});
  }

  /// Browsers state which page sends a request. Pages from other hosts aren't allowed to.
  bool isFromForeignPage() const {
    std::string_view origin = (*this)["Origin"];
    if (origin.empty()) return false;
    origin.remove_prefix(std::min(origin.size(), origin.find("://") + 3));
    const std::string_view host =
        origin.starts_with('[') ? origin.substr(0, origin.find(']') + 1) : origin.substr(0, origin.find(':'));
    // The last two are the addresses that Python's web server prints for its pages.
    constexpr std::string_view kThisHost[] = {"localhost", "127.0.0.1", "[::1]", "0.0.0.0", "[::]"};
    return std::ranges::find(kThisHost, host) == std::end(kThisHost);
  }

 private:
  using Names = std::initializer_list<std::pair<std::string_view, MessageStream::Format>>;

  uint32_t listed(std::string_view name, Names names) const {
    uint32_t formats = 0;
    for (const std::string_view value : all(name))
      for (const std::string_view item : kt::split(value, ','))
        for (const auto& [known, format] : names)
          if (kt::trim(item) == known) formats |= bit(format);
    return formats;
  }
};

/// Quotes any text so that it fits into one line of the log.
std::string inLine(std::string_view text) {
  std::string line = kt::replaceAll(kt::quote(text), "\\\"", "\"");
  line.front() = line.back() = '\'';
  return line;
}

std::string httpAnswer(std::string_view status, std::string_view body) {
  return "HTTP/1.1 " + std::string(status) +
         "\r\nContent-Type: application/json-rpc\r\nContent-Length: " + std::to_string(body.size()) +
         "\r\n\r\n" + std::string(body);
}

}  // namespace

size_t MessageStream::take(std::string& input) {
  std::string_view rest = input;
  size_t needed = 0;
  while (needed == 0 && !rest.empty()) {
    switch (state_) {
      case State::Handshake:
        needed = takeHandshake(rest);
        break;
      case State::ClientHandshake:
        needed = takeClientHandshake(rest);
        break;
      case State::Closed:
        rest = {};
        break;
      case State::Open:
        needed = format_ == Format::Http                                 ? takeHttp(rest)
                 : format_ == Format::Json || format_ == Format::U64Json ? takeFrame(rest)
                                                                         : takeWebSocket(rest);
    }
  }
  input.erase(0, input.size() - rest.size());
  return needed;
}

// --- Handshakes ---

void MessageStream::refuse(std::string reply) {
  onReply(std::move(reply));
  state_ = State::Closed;
  onClose();
}

void MessageStream::logInfo(unsigned level, std::string_view what, std::string_view text) const {
  if (verbosity >= level) onInfo("SorelRpcAdapterTcp::" + std::string(what) + inLine(text));
}

size_t MessageStream::takeHandshake(std::string_view& input) {
  const size_t length = input.find(kEndOfHeader);
  if (length == std::string_view::npos) {
    if (input.size() >= kMaxHeaderBytes) refuse("SorelRpc/1.0 400 Bad Request (header too long)\r\n\r\n");
    return input.size() + 1;
  }
  logInfo(1, "parseHeader(): got headerText=", input.substr(0, length));
  const Header header(input.substr(0, length));
  const auto logOutcome = [&](const std::string& code, std::string_view reply) {
    logInfo(1, "tryToEstablishConnectionFromServerSide(): parseHeader()=" + code + ", errorResponse=", reply);
  };
  const auto answer = [&](std::string reply) {
    logOutcome("E_not_compatible", reply);
    refuse(std::move(reply));
    return 0;
  };
  const auto fail = [&](std::string_view status) {
    return answer("SorelRpc/1.0 " + std::string(status) + "\r\n\r\n");
  };
  if (header.start.empty()) return fail("400 Bad Request (missing start-line)");
  if (header.start.size() < 3) return fail("400 Bad Request (invalid start-line)");
  const std::string_view method = header.start[0], path = header.start[1], version = header.start[2];
  const bool isHttp = method == "POST" || method == "GET";
  if (!isHttp && method != "CONNECT")
    return fail("405 Method Not Allowed (please specify CONNECT)\r\nAllow: CONNECT");
  if (path != "/") return fail("404 Not found (please always specify '/' as path)");
  if (isHttp && version != "HTTP/1.1") return fail("400 HTTP version not supported");
  if (!isHttp && !version.starts_with("SorelRpc/")) return fail("505 Only supporting SorelRpc protocol");
  if (!isHttp && version != "SorelRpc/1.0") return fail("505 SorelRpc version not supported");

  const uint32_t formats = header.formats();
  if (verbosity > 0)
    onInfo(
        kt::formatText("SorelRpcAdapterTcp::parseHeader(): formatsSupportedByPeer=0x%x (bitfield)", formats));
  if (method == "GET" && header.isFromForeignPage())
    return answer(httpAnswer("403 Forbidden", "Pages from other hosts have no access."));
  if (formats == 0)
    return fail("501 Not implemented (server does not support any of the formats supported by the client)");
  logOutcome("E_ok", "");
  state_ = State::Open;
  format_ = static_cast<Format>(std::countr_zero(formats));  // the first is the best
  if (method == "GET") {
    onReply(
        "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: upgrade\r\nSec-WebSocket-Accept: " +
        webSocketAcceptKey(header["Sec-WebSocket-Key"]) + "\r\nSec-WebSocket-Protocol: " +
        (format_ == Format::WebSocketU64Json ? "SorelU64Json" : "SorelJson") + "\r\n\r\n");
  } else if (format_ != Format::Http) {
    onReply("SorelRpc/1.0 200 OK\r\nSupported-Formats: SorelU64Json, SorelJson, JsonRpcOverHttp\r\n\r\n");
  }
  if (method != "POST") input.remove_prefix(length + kEndOfHeader.size());  // a POST is the first request
  return 0;
}

std::string MessageStream::openAsClient() {
  state_ = State::ClientHandshake;
  return "CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelU64Json, SorelJson\r\n\r\n";
}

size_t MessageStream::takeClientHandshake(std::string_view& input) {
  const size_t length = input.find(kEndOfHeader);
  if (length == std::string_view::npos && input.size() < kMaxHeaderBytes) return input.size() + 1;
  logInfo(1, "parseHeader(): got headerText=", input.substr(0, length));
  const Header header(input.substr(0, length));
  const bool accepted = length != std::string_view::npos && header.start.size() >= 2 &&
                        header.start[0] == "SorelRpc/1.0" && header.start[1] == "200";
  const uint32_t offered = bit(Format::U64Json) | bit(Format::Json);
  const uint32_t formats = accepted ? header.formats() & offered : 0;
  if (formats == 0) {
    refuse("");
    return 0;
  }
  input.remove_prefix(length + kEndOfHeader.size());
  format_ = static_cast<Format>(std::countr_zero(formats));
  state_ = State::Open;
  if (verbosity > 0)
    onInfo(kt::formatText("SorelRpcAdapterTcp::handshakeClient(): connected (effectiveSendingFormat=%d)",
                          static_cast<int>(format_)));
  return 0;
}

// --- Messages ---

std::optional<MessageKind> MessageStream::receiveJson(std::string_view text) {
  skipping_ = false;
  logInfo(3, "handleIncomingMessages(): data=", text);
  try {
    Words words = parseJsonRpc(text);
    if (wordKindOf(words[0]) == WordKind::Message) {
      const MessageKind kind = kindOf(words);
      onMessage(std::move(words));
      return kind;
    }
    onComplaint("Ignoring malformatted message. It isn't JSON-RPC 2.0, or its id isn't an integer.");
  } catch (const SorelErrorException& error) {
    onComplaint("SorelJson: Error while parsing JSON:\n" + error.getMessage());
  }
  return std::nullopt;
}

void MessageStream::receiveWords(std::string_view bytes) {
  skipping_ = false;
  Words words(bytes.size() / 8);
  std::memcpy(words.data(), bytes.data(), words.size() * 8);
  try {
    if (bytes.size() % 8 != 0) throw SorelErrorU64JsonEncodingError("The length isn't a multiple of 8.");
    checkWords(words);
    if (wordKindOf(words[0]) != WordKind::Message)
      throw SorelErrorU64JsonEncodingError("This isn't a message.");
  } catch (const SorelErrorException& error) {
    return onComplaint("Ignoring malformatted message. " + error.getMessage());
  }
  onMessage(std::move(words));
}

/// Removes everything in front of the next possible start of a message.
size_t MessageStream::skipGarbage(std::string_view& input, std::initializer_list<std::string_view> starts) {
  size_t length = input.size();
  for (const std::string_view start : starts) {
    if (start.starts_with(input)) return start.size();  // the rest of it may still arrive
    length = std::min(length, input.find(start, 1));
    for (size_t tail = 1; tail < start.size() && tail < input.size(); ++tail) {
      if (input.ends_with(start.substr(0, tail))) length = std::min(length, input.size() - tail);
    }
  }
  if (!skipping_)
    onComplaint("Skipping " + std::to_string(length) + " bytes of received garbage. Re-syncing.");
  skipping_ = true;
  input.remove_prefix(length);
  return 0;
}

size_t MessageStream::takeFrame(std::string_view& input) {
  const bool isText = input.starts_with(kJsonPrefix);
  const std::string_view prefix = isText ? kJsonPrefix : kU64JsonPrefix;
  if (!input.starts_with(prefix)) return skipGarbage(input, {kJsonPrefix, kU64JsonPrefix});

  uint64_t length = 0;
  size_t start = prefix.size() + 4;
  if (isText) {
    constexpr size_t kMaxDigits = 20;
    const char* digits = input.data() + prefix.size();
    const char* end = input.data() + std::min(input.size(), prefix.size() + kMaxDigits + 1);
    const auto [stop, error] = std::from_chars(digits, end, length);
    if (stop == input.data() + input.size()) return input.size() + 1;
    if (error != std::errc() || *stop != ':') {
      onComplaint("Parse error in parsing length of SorelJson message.");
      input.remove_prefix(prefix.size());
      return 0;
    }
    start = stop + 1 - input.data();
  } else {
    if (input.size() < start) return start;
    uint32_t bytes;
    std::memcpy(&bytes, input.data() + prefix.size(), sizeof bytes);
    length = bytes;
  }
  if (length > kMaxMessageBytes) {
    onComplaint("Received message of with implausible size (" + std::to_string(length) + "). Ignoring.");
    input.remove_prefix(prefix.size());
    return 0;
  }
  if (input.size() < start + length + 1) return start + length + 1;
  if (input[start + length] != '\n') {
    onComplaint(std::string(prefix) + " Missing trailing LF after message.");
  } else if (isText) {
    receiveJson(input.substr(start, length));
  } else {
    receiveWords(input.substr(start, length));
  }
  input.remove_prefix(start + length + 1);
  return 0;
}

size_t MessageStream::takeHttp(std::string_view& input) {
  constexpr std::string_view kRequest = "POST ", kAnswer = "HTTP/1.1 ";
  const bool isAnswer = input.starts_with(kAnswer);
  if (!isAnswer && !input.starts_with(kRequest)) return skipGarbage(input, {kRequest, kAnswer});
  const size_t end = input.find(kEndOfHeader);
  if (end == std::string_view::npos) {
    if (input.size() >= kMaxHeaderBytes) refuse(httpAnswer("431 Request Header Fields Too Large", ""));
    return input.size() + 1;
  }
  const Header header(input.substr(0, end));
  const size_t start = end + kEndOfHeader.size();
  const std::string_view digits = header["Content-Length"];
  uint64_t length = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), length);
  if (header.isFromForeignPage()) {
    refuse(httpAnswer("403 Forbidden", "Pages from other hosts have no access."));
    return 0;
  }
  if (digits.empty() && !isAnswer) {  // clients that don't know the length send the body in chunks
    refuse(httpAnswer("411 Length Required", "Please send the length of the body as Content-Length."));
    return 0;
  }
  if (length > kMaxMessageBytes) {
    refuse(httpAnswer("413 Content Too Large", ""));
    return 0;
  }
  if (input.size() < start + length) return start + length;
  const auto kind = receiveJson(input.substr(start, length));
  if (!kind && !isAnswer) {
    onReply(
        httpAnswer("400 Bad Request", "The body isn't a JSON-RPC 2.0 message, or its id isn't an integer."));
  } else if (!isAnswer && kind != MessageKind::Request) {  // nothing else will answer it
    onReply("HTTP/1.1 204 No Content\r\n\r\n");
  }
  input.remove_prefix(start + length);
  return 0;
}

void MessageStream::closeWebSocket(const char* reason) {
  refuse(WebSocketFrame{true, WebSocketFrame::Close, reason}.serialize());
}

size_t MessageStream::takeWebSocket(std::string_view& input) {
  const std::optional<uint64_t> size = WebSocketFrame::sizeOf(input);
  if (!size) return input.size() + 1;
  if (*size > kMaxMessageBytes || message_.size() + *size > kMaxMessageBytes) {
    closeWebSocket("\x03\xF1Message too big");
    return 0;
  }
  if (input.size() < *size) return *size;
  WebSocketFrame frame = WebSocketFrame::parse(input);
  input.remove_prefix(*size);
  switch (frame.opcode) {
    case WebSocketFrame::Close:
      closeWebSocket(
          "\x03\xE8"
          "Client close requested");
      return 0;
    case WebSocketFrame::Ping:
      frame.opcode = WebSocketFrame::Pong;
      onReply(frame.serialize());
      return 0;
    case WebSocketFrame::Pong:
      return 0;
    case WebSocketFrame::Text:
    case WebSocketFrame::Binary:
      if (messageOpcode_ >= 0) {
        closeWebSocket("\x03\xEAMixed binary/text data");
        return 0;
      }
      messageOpcode_ = frame.opcode;
      break;
    case WebSocketFrame::Continuation:
      if (messageOpcode_ >= 0) break;
      closeWebSocket("\x03\xEAUnexpected continuation frame");
      return 0;
    default:
      closeWebSocket("\x03\xEAUnexpected frame type");
      return 0;
  }
  message_ += frame.payload;
  if (!frame.final) return 0;
  const std::string message = std::exchange(message_, {});
  if (std::exchange(messageOpcode_, -1) == WebSocketFrame::Text) {
    receiveJson(message);
  } else {
    receiveWords(message);
  }
  return 0;
}

std::string MessageStream::frame(WordSpan message, bool splitNumbers) const {
  const std::string_view bytes(reinterpret_cast<const char*>(message.data()), message.size_bytes());
  if (format_ == Format::WebSocketU64Json) {
    return WebSocketFrame{true, WebSocketFrame::Binary, std::string(bytes)}.serialize();
  }
  if (format_ == Format::U64Json) {
    const auto size = static_cast<uint32_t>(bytes.size());
    std::string frame(kU64JsonPrefix);
    frame.append(reinterpret_cast<const char*>(&size), sizeof size).append(bytes);
    return frame + '\n';
  }
  std::string text = printJson(message, splitNumbers ? JsonFormat::SplitNumbers : JsonFormat::Compact);
  logInfo(2, "sorelHandleMessage(): sending JSON ", text);
  switch (format_) {
    case Format::WebSocketJson:
      return WebSocketFrame{true, WebSocketFrame::Text, std::move(text)}.serialize();
    case Format::Json:
      return std::string(kJsonPrefix) + std::to_string(text.size()) + ":" + text + "\n";
    default:
      break;
  }
  if (kindOf(message) == MessageKind::Response) return httpAnswer("200 OK", text);
  return "POST / HTTP/1.1\r\nAccept: application/json-rpc\r\nContent-Type: application/json-rpc\r\nContent-Length: " +
         std::to_string(text.size()) + "\r\n\r\n" + text;
}

}  // namespace sorel
