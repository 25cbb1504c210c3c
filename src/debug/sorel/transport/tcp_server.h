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

/// One peer. Bytes are taken apart on the socket loop's thread; whole messages become tasks of the simulation
/// thread, which alone talks to the instances.
class SorelRpcAdapterTcp final : public SorelInterface,
                                 public std::enable_shared_from_this<SorelRpcAdapterTcp> {
 public:
  SorelRpcAdapterTcp(SorelConnectionInterface& router, kt::SocketLoop& loop,
                     std::shared_ptr<kt::SocketConnection> connection, std::string logName);

  /// On the loop's thread, once; a peer's handlers keep its adapter alive.
  void start();
  /// Sends a message to the peer. Waits for a peer that reads its events slowly, and serves others meanwhile.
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

  // Of the simulation thread:
  std::deque<Words> inbox_;
  int served_ = 0;  // messages of the peer that are being handled
  bool waitsForPeer_ = false;
  bool hasEnded_ = false;  // the peer says no more, but may still read what it has asked for
  uint64_t channelId_ = kNone;
  bool sendIntegersAsObjects_ = false;
  std::vector<uint64_t> pendingRequestIds_;  // requests that the peer hasn't answered
  uint64_t anonymousId_ = kNone;             // of the instance for requests that come from none
  uint32_t anonymousCalls_ = 0;
  std::map<uint64_t, uint64_t> peersIds_;  // of its requests that wait for an answer, by ours
};

/// Listens for clients. Only this host can connect unless SOREL_ALLOW_REMOTE_CONNECTION is set.
class SorelTcpServer {
 public:
  /// Throws a SorelErrorException when no port in the range is free.
  SorelTcpServer(SorelConnectionInterface& router, uint16_t minPort, uint16_t maxPort);
  ~SorelTcpServer();

  uint16_t getPort() const { return port_; }
  /// Ends it without waiting for clients that read slowly: the simulation may go on.
  void hangUp() { loop_.stop(std::chrono::milliseconds(0)); }

 private:
  void tell(const std::string& text) const;

  const unsigned verbosity_;
  kt::SocketLoop loop_;
  uint16_t port_;
};

}  // namespace sorel
