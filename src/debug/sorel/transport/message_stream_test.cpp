#include "debug/sorel/transport/message_stream.h"

#include <gtest/gtest.h>

#include <random>

#include "debug/sorel/json_text.h"
#include "debug/sorel/transport/websocket.h"

namespace sorel {
namespace {

/// What a client sends in each of the formats: the opening, then the same request three times.
std::vector<std::string> conversations() {
  const Words request = makeRequest("instance_ping", 1, {{"payload", "a text of some length"}}, false, 7);
  const std::string json = printJson(request, JsonFormat::Compact);
  const std::string words(reinterpret_cast<const char*>(request.data()), request.size() * 8);
  const auto size = static_cast<uint32_t>(words.size());
  const auto thrice = [](const std::string& text) { return text + text + text; };
  const std::string upgrade =
      "GET / HTTP/1.1\r\nUpgrade: websocket\r\nSec-WebSocket-Key: x\r\nSec-WebSocket-Protocol: SorelU64Json\r\n\r\n";
  const std::string post =
      "POST / HTTP/1.1\r\nContent-Length: " + std::to_string(json.size()) + "\r\n\r\n" + json;
  return {
      "CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelJson\r\n\r\n" +
          thrice("SorelJson:" + std::to_string(json.size()) + ":" + json + "\n"),
      "CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelU64Json\r\n\r\n" +
          thrice("SorelU64Json:" + std::string(reinterpret_cast<const char*>(&size), 4) + words + "\n"),
      thrice(post),
      "CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelText\r\nSupported-Formats: JsonRpcOverHttp\r\n\r\n" +
          thrice(post),
      upgrade + thrice(WebSocketFrame{false, WebSocketFrame::Binary, words.substr(0, 24)}.serialize() +
                       WebSocketFrame{true, WebSocketFrame::Continuation, words.substr(24)}.serialize()),
  };
}

/// Feeds the bytes in pieces, as a network does, and counts the messages.
int receive(std::string_view bytes, std::mt19937& random) {
  MessageStream stream;
  int messages = 0;
  stream.onMessage = [&](const Words& words) {
    checkWords(words);
    ++messages;
  };
  stream.onReply = [](auto) {};
  stream.onClose = [] {};
  stream.onComplaint = [](auto) {};
  std::string input;
  for (size_t needed = 0; !bytes.empty();) {
    const std::string_view piece = bytes.substr(0, 1 + random() % 40);
    bytes.remove_prefix(piece.size());
    input += piece;
    if (input.size() >= needed) needed = stream.take(input);
  }
  return messages;
}

TEST(MessageStream, TakesMessagesFromPiecesOfAnySize) {
  std::mt19937 random(1);
  for (const std::string& conversation : conversations()) {
    for (int round = 0; round < 200; ++round) ASSERT_EQ(receive(conversation, random), 3) << conversation;
  }
}

TEST(MessageStream, SurvivesDamagedBytes) {
  std::mt19937 random(1);
  for (int round = 0; round < 5000; ++round) {
    for (std::string conversation : conversations()) {
      for (int i = 0; i < 1 + round % 4; ++i) {
        conversation[random() % conversation.size()] = static_cast<char>(random());
      }
      EXPECT_LE(receive(conversation, random), 3);
    }
  }
}

TEST(MessageStream, TellsUsersHowAHandshakeEnds) {
  MessageStream stream;
  stream.verbosity = 1;
  std::string log;
  stream.onInfo = [&](const std::string& line) { log += line + "\n"; };
  stream.onReply = [](auto) {};
  std::string input = "CONNECT / SorelRpc/1.0\r\nSupported-Formats: \"x\", SorelJson\r\n\r\n";
  stream.take(input);
  EXPECT_EQ(
      log,
      "SorelRpcAdapterTcp::parseHeader(): got headerText='CONNECT / SorelRpc/1.0\\r\\nSupported-Formats: \"x\", SorelJson'\n"
      "SorelRpcAdapterTcp::parseHeader(): formatsSupportedByPeer=0x4 (bitfield)\n"
      "SorelRpcAdapterTcp::tryToEstablishConnectionFromServerSide(): parseHeader()=E_ok, errorResponse=''\n");
}

}  // namespace
}  // namespace sorel
