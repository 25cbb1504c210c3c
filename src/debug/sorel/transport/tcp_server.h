// The TCP side of Sorel: clients that connect to this program, and services that it connects to.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "debug/peer.h"
#include "debug/sorel/instance.h"
#include "debug/sorel/transport/message_stream.h"

namespace sorel {

/// The connection to one peer: a client, or a server that this program is a client of.
class SorelRpcAdapterTcp final : public SorelInterface, public kt::Peer {
 public:
  SorelRpcAdapterTcp(SorelConnectionInterface& router, kt::SocketLoop& loop,
                     std::shared_ptr<kt::SocketConnection> connection, MessageStream stream,
                     std::string logName);

  /// Sends a message to the peer. If it reads its events too slowly, this waits, and serves others meanwhile.
  void sorelHandleMessage(WordSpan message) override;

 private:
  size_t takeMessages(std::string& input) override { return stream_.take(input); }
  void joined() override;
  void left() override;
  void endQuestions() override;
  bool hasAllAnswers() const override { return peersIds_.empty(); }

  void handleMessage(const Words& words);
  void forward(const Words& words);
  void registerInstance(const Message& message);
  void handleAnonymousRequest(const Words& words);
  void sendRequest(const Message& message, WordSpan words);
  void sendFrame(WordSpan words) { send(stream_.frame(words, sendIntegersAsObjects_)); }
  void logInfo(const std::string& text) const;

  SorelConnectionInterface& router_;
  MessageStream stream_;
  const std::string logName_, address_;

  // Used by the simulation thread:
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
  /// Stops the server without waiting long for clients that read slowly, because the simulation may continue.
  void stopSoon() { loop_.stop(std::chrono::milliseconds(100)); }

 private:
  void logInfo(const std::string& text) const;

  const unsigned verbosity_;
  kt::SocketLoop loop_;
  uint16_t port_;
};

}  // namespace sorel
