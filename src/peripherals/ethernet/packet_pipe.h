// Brings the Ethernet controller's frames to a packet server, another program that speaks a protocol of its
// own over TCP.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "framework/file_descriptor.h"
#include "framework/frame_queue.h"
#include "framework/socket_loop.h"
#include "peripherals/ethernet/network.h"

namespace smsc {

class PktPipe final : public Network {
 public:
  /// `address` is "host:port", of which both parts can be missing. Throws a std::runtime_error that tells why
  /// the server can't be reached. A frame arrives behind its status, of which the lower byte comes first.
  static std::unique_ptr<PktPipe> connect(const std::string& address, kt::FrameQueue& arrived);

  void configure(const Setup& setup) override;
  void send(std::span<const uint8_t> frame) override;

 private:
  enum Type : uint8_t { ClientSetup = 1, ServerWelcome = 2, Data = 3, Close = 4 };

  PktPipe(kt::FileDescriptor socket, kt::FrameQueue& arrived);
  void send(Type type, std::span<const uint8_t> payload);
  void readMessages();
  bool readMessage();

  kt::FrameQueue& arrived_;
  Setup setup_;
  bool isWelcome_ = false;  // the loop's own
  std::shared_ptr<kt::SocketConnection> connection_;
  kt::SocketLoop loop_{"packet pipe"};  // last: its thread uses all the others
};

}  // namespace smsc
