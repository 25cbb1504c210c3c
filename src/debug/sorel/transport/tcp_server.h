// The TCP side of Sorel: clients that connect to this program, and services that it connects to.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>

#include "debug/sorel/instance.h"
#include "debug/sorel/transport/message_stream.h"
#include "framework/backlog.h"
#include "framework/socket_loop.h"

namespace sorel {

/// The connection to one peer. The socket loop's thread splits the bytes into messages. These become tasks of
/// the simulation thread, because only that thread may use the instances.
class SorelRpcAdapterTcp final : public SorelInterface,
                                 public std::enable_shared_from_this<SorelRpcAdapterTcp> {
 public:
  SorelRpcAdapterTcp(SorelConnectionInterface& router, kt::SocketLoop& loop,
                     std::shared_ptr<kt::SocketConnection> connection, std::string logName);

  /// Call this once, on the loop's thread. The connection's handlers then keep this adapter alive.
  void start();
  /// Sends a message to the peer. If it reads its events too slowly, this waits, and serves others meanwhile.
  void sorelHandleMessage(WordSpan message) override;
  void close() { connection_->close(); }
  bool isClosed() const { return closed_; }

  MessageStream stream;

 private:
  void receive();
  void post(std::function<void()> task);
  void serveInbox();
  void closeWhenAnswered();
  void handleIncomingMessage(const Words& words);
  void forward(const Words& words);
  void registerInstance(const Message& message);
  void handleAnonymousRequest(const Words& words);
  void connectionLost();
  void tell(const std::string& text) const;
  void waitForPeer();

  SorelConnectionInterface& router_;
  kt::SocketLoop& loop_;
  const std::shared_ptr<kt::SocketConnection> connection_;
  const std::string logName_;
  int complaints_ = 0;
  kt::Backlog backlog_{64 << 10};
  std::atomic<bool> closed_ = false;

  // Used by the simulation thread:
  std::deque<Words> inbox_;
  int served_ = 0;  // messages of the peer that are being handled
  bool waitsForPeer_ = false;
  bool hasEnded_ = false;  // the peer has stopped sending, but may still read answers
  uint64_t channelId_ = kNone;
  bool sendIntegersAsObjects_ = false;
  std::vector<uint64_t> pendingRequestIds_;  // requests that the peer hasn't answered
  uint64_t anonymousId_ = kNone;             // of the instance for callers that have none
  uint32_t anonymousCalls_ = 0;
  std::map<uint64_t, uint64_t> peersIds_;  // the peer's ids of requests that aren't answered yet, by ours
};

/// Listens for clients. Only this host can connect unless SOREL_ALLOW_REMOTE_CONNECTION is set.
class SorelTcpServer {
 public:
  /// Throws a SorelErrorException when no port in the range is free.
  SorelTcpServer(SorelConnectionInterface& router, uint16_t minPort, uint16_t maxPort);
  ~SorelTcpServer();

  uint16_t getPort() const { return port_; }
  /// Stops the server without waiting for clients that read slowly, because the simulation may continue.
  void hangUp() { loop_.stop(std::chrono::milliseconds(0)); }

 private:
  void tell(const std::string& text) const;

  const unsigned verbosity_;
  kt::SocketLoop loop_;
  uint16_t port_;
};

}  // namespace sorel
