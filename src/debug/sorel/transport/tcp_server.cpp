#include "debug/sorel/transport/tcp_server.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "debug/sorel/json_text.h"
#include "foundations/numbers.h"
#include "foundations/tasks.h"
#include "foundations/text.h"

namespace sorel {

namespace {

constexpr const char* kLogName = "framework.TcpServer";

}  // namespace

SorelRpcAdapterTcp::SorelRpcAdapterTcp(SorelConnectionInterface& router, kt::SocketLoop& loop,
                                       std::shared_ptr<kt::SocketConnection> connection, MessageStream stream,
                                       std::string logName)
    : Peer(loop, std::move(connection), &router),
      router_(router),
      stream_(std::move(stream)),
      logName_(std::move(logName)),
      address_(connection_->peerAddress()) {
  static const uint64_t unreadLimit = kt::environmentNumber("SOREL_TCP_SEND_BUFFER_LIMIT", 10 << 20);
  unreadLimit_ = unreadLimit;
  stream_.onInfo = [this](const std::string& text) { logInfo(text); };
  stream_.onMessage = [this](Words words) {
    const Kind kind = kindOf(words) == MessageKind::Response ? Kind::Answer : Kind::Call;
    const size_t size = std::span(words).size_bytes();
    receive(kind, size, [this, words = std::move(words)] { handleMessage(words); });
  };
  stream_.onReply = [this](std::string bytes) { connection_->send(std::move(bytes)); };
  stream_.onClose = [this] { disconnect(); };
  stream_.onComplaint = [this](const std::string& text) {
    if (++complaints_ > kMaxComplaints) return;
    sorelLogError(logName_,
                  "SorelTcpServer::handleIncomingMessagesFromClient(): " + text +
                      (complaints_ == kMaxComplaints ? "\nThis client's next errors aren't shown.\n" : "\n"));
  };
}

/// Prints what the transport does, if users want to know.
void SorelRpcAdapterTcp::logInfo(const std::string& text) const {
  if (stream_.verbosity > 0) sorelLogInfo(logName_, text + "\n");
}

void SorelRpcAdapterTcp::joined() { channelId_ = router_.registerChannel({shared_from_this(), this}); }

void SorelRpcAdapterTcp::left() {
  logInfo((logName_ == kLogName ? "SorelTcpServer" : "SorelServiceClient") +
          (": removing closed connection (" + address_ + ")"));
  router_.unregisterChannel(channelId_);
}

void SorelRpcAdapterTcp::endQuestions() {
  for (const uint64_t id : std::exchange(pendingRequestIds_, {})) {
    router_.sorelHandleMessage(
        makeErrorResponse(id, E_not_connected, "Connection lost while waiting for a response"));
  }
}

// --- Messages from the peer ---

void SorelRpcAdapterTcp::handleMessage(const Words& words) {
  try {
    const Message message(words);
    if (stream_.verbosity >= 3)
      logInfo("SorelRpcAdapterTcp::handleIncomingMessage(message=" + printJson(words, JsonFormat::Log) + ")");
    if (message.kind == MessageKind::Response) {
      const auto id = std::ranges::find(pendingRequestIds_, message.requestId);
      if (id != pendingRequestIds_.end()) pendingRequestIds_.erase(id);
    } else if (message.instId == 0 && message.method == "instanceRegistry_registerInstance") {
      return registerInstance(message);
    } else if (message.kind == MessageKind::Request &&
               router_.channelOf(callerOf(message.requestId)) != channelId_) {
      return handleAnonymousRequest(words);
    }
    forward(words);
  } catch (const std::exception& error) {
    if (kindOf(words) == MessageKind::Request)
      return sorelHandleMessage(makeErrorResponse(words[1], E_malformatted_request, error.what()));
    sorelLogError(logName_, std::string("A client's message failed: ") + error.what() + "\n");
  }
}

/// Adds the number of the client's channel, which the client can't know.
void SorelRpcAdapterTcp::registerInstance(const Message& message) {
  message.args().getOptional("sendIntegersAsObjects", sendIntegersAsObjects_);
  Members args;
  message.args().forEach([&](std::string_view name, SorelU64JsonReader value) {
    if (name != "instId" && name != "channelId") args.emplace_back(name, value.readValue());
  });
  args.emplace_back("channelId", channelId_);
  forward(makeRequest(message.method, 0, args, message.kind == MessageKind::Notification, message.requestId));
}

/// Answers go to the instance that the request's id contains. Simple clients have none, so they get one here.
void SorelRpcAdapterTcp::handleAnonymousRequest(const Words& words) {
  if (anonymousId_ == kNone)
    anonymousId_ = router_.registerInstance("client.anonymous", channelId_, true).instId;
  const uint64_t id = anonymousId_ << 32 | ++anonymousCalls_;
  peersIds_[id] = words[1];
  forward(withRequestId(words, id));
}

/// If the receiver refuses a request, it doesn't answer, so this does.
void SorelRpcAdapterTcp::forward(const Words& words) {
  if (kindOf(words) == MessageKind::Request) peersIds_.try_emplace(words[1], words[1]);
  try {
    router_.sorelHandleMessage(words);
  } catch (const SorelErrorException& error) {
    if (kindOf(words) != MessageKind::Request) throw;
    sorelHandleMessage(makeErrorResponse(words[1], error.getCode(), error.getMessage()));
  }
}

// --- Messages to the peer ---

void SorelRpcAdapterTcp::sorelHandleMessage(WordSpan words) {
  const Message message(words);
  if (message.kind == MessageKind::Response) {
    const auto peersId = peersIds_.extract(message.requestId);
    return sendFrame(peersId ? withRequestId(words, peersId.mapped()) : Words(words.begin(), words.end()));
  }
  if (message.kind == MessageKind::Request) {
    sendRequest(message, words);
  } else {
    sendFrame(words);
  }
  if (!isReadingTooSlowly()) return;
  logInfo("SorelRpcAdapterTcp: pendingSendDataSize (" + std::to_string(connection_->unsentBytes()) +
          ") exceeds limit " + std::to_string(unreadLimit_) + ", throttling");
  waitUntilRead();
}

/// If the peer can't be waited for, an event becomes a notification, which needs no answer.
void SorelRpcAdapterTcp::sendRequest(const Message& message, WordSpan words) {
  const bool isEvent = message.method.starts_with("ec_");
  if (isEvent ? canBeWaitedFor() : canAnswer()) {
    pendingRequestIds_.push_back(message.requestId);
    sendFrame(words);
  } else if (isEvent && isConnected()) {
    sendFrame(toNotification(words));
    router_.sorelHandleMessage(makeResponse(message.requestId, {}));
  } else {
    router_.sorelHandleMessage(makeErrorResponse(
        message.requestId, E_not_connected, "Sorel TCP client/server is not connected to a server/client."));
  }
}

// --- Server ---

SorelTcpServer::SorelTcpServer(SorelConnectionInterface& router, uint16_t minPort, uint16_t maxPort)
    : verbosity_(kt::environmentNumber("SOREL_TCP_SERVER_VERBOSE")), loop_("TcpServerSock") {
  logInfo("::SorelTcpServer(): verbose logging enabled (level " + std::to_string(verbosity_) + ")");
  if (minPort == 0 || maxPort < minPort) {
    throw SorelInternalError("SorelTcpSocket::bindAndListen(): Invalid ports specified");
  }
  const bool remote = kt::environmentNumber("SOREL_ALLOW_REMOTE_CONNECTION") != 0;
  const auto reach = remote ? kt::SocketLoop::Reach::AnyHost : kt::SocketLoop::Reach::ThisHost;
  port_ = loop_.listen(
      minPort, maxPort, reach, [this, &router](std::shared_ptr<kt::SocketConnection> connection) {
        logInfo("::processEvents(): new incoming connection from " + connection->peerAddress());
        MessageStream stream;
        stream.verbosity = verbosity_;
        std::make_shared<SorelRpcAdapterTcp>(router, loop_, std::move(connection), std::move(stream),
                                             kLogName)
            ->start();
      });
  if (port_ == 0)
    throw SorelErrorException(E_socket_error, kt::formatText("No free port from %u to %u: %s", minPort,
                                                             maxPort, std::strerror(errno)));
  logInfo("::startServer(): started on port " + std::to_string(port_));
}

SorelTcpServer::~SorelTcpServer() { logInfo(": stopping and disconnecting from all clients"); }

void SorelTcpServer::logInfo(const std::string& text) const {
  if (verbosity_ > 0) sorelLogInfo(kLogName, "SorelTcpServer" + text + "\n");
}

}  // namespace sorel
