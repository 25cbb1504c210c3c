// The host end of a serial line: a TCP port to which a terminal program, or any other client, connects.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "foundations/socket_connection.h"
#include "host/terminal/byte_queue.h"
#include "host/terminal/telnet_requests.h"

/// Serves one client at a time; a new one takes over the line. The simulation sends and receives bytes
/// without ever waiting. While nobody is connected, the line keeps the last 16,383 bytes for the next client.
class SocketIO {
 public:
  struct Settings {
    std::string name;           // of the terminal, for messages
    uint16_t startPort = 5000;  // the first of 1000 ports to try
    bool telnet = true;         // ask each client for single 8-bit characters, without local echo
    bool quiet = false;
  };

  /// Starts to listen. If all ports are taken, it tries again every second.
  explicit SocketIO(Settings settings);
  ~SocketIO() { requestStop(); }

  uint16_t getPort() const { return port_; }  // 0 before the first success
  bool isConnected() const { return connected_; }

  // For the simulation thread.
  void transmit(uint8_t byte);
  int receive() { return received_.pop(); }  // -1 if there is nothing
  bool isClearToSend() const { return !flowControl_ || transmitted_.used() < limit(); }
  /// From now on, "clear to send" is off while another byte would replace the oldest one.
  void enableFlowControl();

  /// Returns when receive() provides everything that the client has sent so far.
  void fetchInput() {
    loop_.serve([] {});
  }
  /// Returns when the client has been sent as much as it accepts.
  void flushOutput();

  /// Ends the service when the client has received everything, or has stopped reading. Returns at once.
  void requestStop();

  kt::SocketLoop& loop() { return loop_; }

 private:
  using Client = std::shared_ptr<kt::SocketConnection>;
  /// Whether the client still reads. Only `Here` gets output: others may have left, and it would be lost.
  enum class Reader {
    New,     // may only check whether somebody listens, as `nc -z` does
    Silent,  // has ended its input
    Asked,   // has also been sent the first byte, as a test: it is refused if the client has left
    Here
  };

  size_t limit() const;
  void runLater(std::chrono::milliseconds delay, kt::SocketLoop::Task task);
  void openListener();
  void connect(const Client& client);
  bool isNegotiating() const;
  void sendRequest();
  void takeInput();
  void endInput();
  void closeAfterAnswer(int mostSeconds);
  void awaitReader(Reader reader);
  void acceptReader();
  void sendOutput();
  void pump();

  const Settings settings_;
  std::atomic<uint16_t> port_ = 0;
  std::atomic<bool> connected_ = false;
  std::atomic<bool> flowControl_ = false;
  std::atomic<bool> dataLost_ = false;
  std::atomic<bool> pumping_ = false;  // the loop checks for output regularly
  ByteQueue received_;
  ByteQueue transmitted_;

  // Only for the loop's thread.
  Client client_;
  Reader reader_ = Reader::Here;
  bool hasSent_ = false;  // the client has sent something
  TelnetRequests requests_;
  std::string unread_;       // what the last client has sent and the target hasn't read yet
  bool inputWaits_ = false;  // until the target has read what came before
  bool stopping_ = false;
  uint64_t pumped_ = 0;  // transmitted_.written() when the loop last checked

  kt::SocketLoop loop_;  // last, because its thread uses the other members
};
