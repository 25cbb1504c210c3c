// The host end of a serial line: a TCP port to which a terminal program, or any other client, connects.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "framework/socket_loop.h"
#include "host/terminal/byte_queue.h"
#include "host/terminal/telnet_requests.h"

/// Serves one client at a time; the newest takes the line over. The simulation gives and takes bytes without
/// ever waiting. While nobody is connected the line keeps the last 16,383 bytes for the next client.
class SocketIO {
 public:
  struct Settings {
    std::string name;           // of the terminal, for messages
    uint16_t startPort = 5000;  // the first of 1000 ports to try
    bool telnet = true;         // ask each client for single characters, eight bits wide, without local echo
    bool quiet = false;
  };

  /// Listens from now on. If all ports are taken, it tries again every second.
  explicit SocketIO(Settings settings);
  ~SocketIO() { requestStop(); }

  uint16_t getPort() const { return port_; }  // 0 before the first success
  bool isConnected() const { return connected_; }

  // For the simulation thread.
  void transmit(uint8_t byte);
  int receive() { return received_.pop(); }  // -1 when there is nothing
  bool isClearToSend() const { return !flowControl_ || transmitted_.used() < limit(); }
  /// Flow control withdraws "clear to send" while another byte would cost the oldest one.
  void enableFlowControl();

  /// Returns when receive() gives what the client has said by now.
  void bringInput();
  /// Returns when the client has been sent what it takes.
  void bringOutput();

  /// Ends the service when the client has everything, or reads no further. Returns at once.
  void requestStop();

  kt::SocketLoop& loop() { return loop_; }

 private:
  using Client = std::shared_ptr<kt::SocketConnection>;
  /// Only who is here gets output. The others may have left, and it would be lost.
  enum class Reader {
    New,     // perhaps only looks whether somebody listens, as `nc -z` does
    Silent,  // has said all
    Asked,   // the same, but was given the first byte, which it refuses if it has left
    Here
  };

  size_t limit() const;
  void later(std::chrono::milliseconds delay, kt::SocketLoop::Task task);
  void openListener();
  void connect(const Client& client);
  bool isNegotiating() const;
  void sendRequest();
  void takeInput();
  void endInput();
  void closeAfterAnswer(int mostSeconds);
  void giveTimeToLeave(Reader reader);
  void trustReader();
  void sendOutput();
  void pump();

  const Settings settings_;
  std::atomic<uint16_t> port_ = 0;
  std::atomic<bool> connected_ = false;
  std::atomic<bool> flowControl_ = false;
  std::atomic<bool> dataLost_ = false;
  std::atomic<bool> pumping_ = false;  // the loop looks for output of its own accord
  ByteQueue received_;
  ByteQueue transmitted_;

  // The loop's own.
  Client client_;
  Reader reader_ = Reader::Here;
  bool hasAsked_ = false;  // the client has sent something
  TelnetRequests requests_;
  std::string left_;         // what the last client sent and the target hasn't read yet
  bool inputWaits_ = false;  // for the target to take what came before
  bool stopping_ = false;
  uint64_t pumped_ = 0;  // what `written` was when the loop last looked

  kt::SocketLoop loop_;  // last: its thread uses all the others
};
