#include "debug/sorel/transport/websocket.h"

#include <gtest/gtest.h>

namespace sorel {
namespace {

TEST(WebSocket, AcceptsAKeyAsTheStandardSays) {
  EXPECT_EQ(webSocketAcceptKey("dGhlIHNhbXBsZSBub25jZQ=="), "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=");
  EXPECT_EQ(sha1(std::string(119, 'a'))[0], 0xEE);
  EXPECT_EQ(base64Encode(""), "");
  EXPECT_EQ(base64Encode("a"), "YQ==");
  EXPECT_EQ(base64Encode("ab"), "YWI=");
  EXPECT_EQ(base64Encode("abc"), "YWJj");
}

TEST(WebSocket, CutsFramesFromAStream) {
  for (size_t size : {0, 125, 126, 65535, 65536}) {
    WebSocketFrame frame{false, WebSocketFrame::Binary, std::string(size, 'x')};
    std::string bytes = frame.serialize();
    ASSERT_EQ(WebSocketFrame::sizeOf(bytes), bytes.size());
    WebSocketFrame back = WebSocketFrame::parse(bytes + "next");
    EXPECT_FALSE(back.final);
    EXPECT_EQ(back.opcode, frame.opcode);
    EXPECT_EQ(back.payload, frame.payload);
  }
  std::string masked("\x81\x85\x37\xfa\x21\x3d\x7f\x9f\x4d\x51\x58", 11);
  for (size_t length = 0; length < 6; ++length)
    EXPECT_FALSE(WebSocketFrame::sizeOf(masked.substr(0, length)));
  EXPECT_EQ(WebSocketFrame::parse(masked).payload, "Hello");
  EXPECT_EQ(WebSocketFrame::sizeOf("\x81\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"), UINT64_MAX);
}

}  // namespace
}  // namespace sorel
