// Exchanges the Ethernet controller's frames with a packet server: a program that listens for TCP connections
// and can, for example, pass the frames on to other boards.
//
// A message is the letter S, a byte with its type, the 16-bit size of its content, and the content. The lower
// byte of a number comes first. These are the types:
//   1  from the board: which frames it wants. Servers that pass on all frames can ignore this.
//   2  from the server: a welcome of 12 bytes. Send it first, because the board ignores frames before it.
//   3  in both directions: two zero bytes, and a frame without its checksum.
//   4  from the server: the end of the connection.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "foundations/file_descriptor.h"
#include "foundations/frame_queue.h"
#include "foundations/socket_connection.h"
#include "peripherals/ethernet/network.h"

namespace smsc {

class PktPipe final : public Network {
 public:
  /// `address` is "host:port"; both parts are optional. Throws a std::runtime_error that says why the server
  /// can't be reached. In `arrived`, each frame follows its 16-bit status, whose low byte comes first.
  static std::unique_ptr<PktPipe> connect(const std::string& address, kt::FrameQueue& arrived);

  void configure(const Setup& setup) override;
  void send(std::span<const uint8_t> frame) override;
  void catchUp() override;

 private:
  enum Type : uint8_t { ClientSetup = 1, ServerWelcome = 2, Data = 3, Close = 4 };

  PktPipe(kt::FileDescriptor socket, kt::FrameQueue& arrived);
  void send(Type type, std::span<const uint8_t> payload);
  void readMessages();
  size_t readMessage(std::string_view input);

  kt::FrameQueue& arrived_;
  Setup setup_;
  bool wasWelcomed_ = false;  // only for the loop's thread
  std::shared_ptr<kt::SocketConnection> connection_;
  kt::SocketLoop loop_{"packet pipe"};  // last, since its thread uses all other members
};

}  // namespace smsc
