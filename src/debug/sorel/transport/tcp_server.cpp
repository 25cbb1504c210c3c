#include "debug/sorel/transport/tcp_server.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "debug/sorel/json_text.h"
#include "framework/numbers.h"
#include "framework/tasks.h"
#include "framework/text.h"

namespace sorel {

namespace {

constexpr size_t kUsualInput = 1 << 16;
constexpr int kMostAtATime = 8;     // of a client's messages, each handled while the previous one waits
constexpr int kMaxComplaints = 20;  // for each connection, or a hostile one could fill the disk with our log
constexpr const char* kLogName = "framework.TcpServer";

/// If a client leaves more bytes than this unread, its requests have to wait, and the simulation waits before
/// it sends further events.
size_t sendBufferLimit() {
  static const uint64_t limit = kt::environmentNumber("SOREL_TCP_SEND_BUFFER_LIMIT", 0xA00000);
  return limit;
}

}  // namespace

SorelRpcAdapterTcp::SorelRpcAdapterTcp(SorelConnectionInterface& router, kt::SocketLoop& loop,
                                       std::shared_ptr<kt::SocketConnection> connection, std::string logName)
    : router_(router), loop_(loop), connection_(std::move(connection)), logName_(std::move(logName)) {}

/// Prints what the transport does, if users want to know.
void SorelRpcAdapterTcp::tell(const std::string& text) const {
  if (stream.verbosity > 0) sorelLogInfo(logName_, text + "\n");
}

// --- On the loop's thread ---

void SorelRpcAdapterTcp::start() {
  const auto self = shared_from_this();
  stream.onInfo = [this](const std::string& text) { tell(text); };
  post([self] { self->channelId_ = self->router_.registerChannel(self); });
  stream.onMessage = [this](Words words) {
    backlog_.add(std::span(words).size_bytes());
    post([self = shared_from_this(), words = std::move(words)]() mutable {
      self->inbox_.push_back(std::move(words));
      self->serveInbox();
    });
  };
  stream.onReply = [this](std::string bytes) { connection_->send(std::move(bytes)); };
  stream.onClose = [this] { connection_->close(); };
  stream.onComplaint = [this](const std::string& text) {
    if (++complaints_ > kMaxComplaints) return;
    sorelLogError(logName_,
                  "SorelTcpServer::handleIncomingMessagesFromClient(): " + text +
                      (complaints_ == kMaxComplaints ? "\nThis client's next errors aren't shown.\n" : "\n"));
  };
  connection_->onData = [self] { self->receive(); };
  connection_->onDrained = [self] { self->post([self] { self->serveInbox(); }); };
  connection_->onEnd = [self] {
    self->post([self] {
      self->hasEnded_ = true;
      self->serveInbox();
    });
  };
  connection_->onClosed = [self, peer = connection_->peerAddress()] {
    self->stream.take(self->connection_->input);  // the last messages of a client that had to wait
    self->closed_ = true;
    const std::string owner = self->logName_ == kLogName ? "SorelTcpServer" : "SorelServiceClient";
    self->tell(owner + ": removing closed connection (" + peer + ")");
    self->post([self] { self->connectionLost(); });
  };
}

void SorelRpcAdapterTcp::receive() {
  if (closed_) return;
  connection_->inputLimit = backlog_.isFull() ? 0 : std::max(stream.take(connection_->input), kUsualInput);
}

void SorelRpcAdapterTcp::post(std::function<void()> task) {
  kt::TaskQueue& tasks = kt::TaskQueue::instance();
  if (tasks.runsAtOnce()) {
    task();
  } else {
    tasks.post(std::move(task), &router_);
  }
}

// --- On the simulation thread ---

void SorelRpcAdapterTcp::serveInbox() {
  while (!inbox_.empty()) {
    if (!closed_ && connection_->unsentBytes() > sendBufferLimit()) return;  // until it has read more
    // The loop that handles the earlier messages will continue with this one. But a client that has to answer
    // a request may need to make calls for that, so there is no limit then.
    if (!closed_ && served_ >= kMostAtATime && pendingRequestIds_.empty()) return;
    const Words words = std::move(inbox_.front());
    inbox_.pop_front();
    if (backlog_.remove(std::span(words).size_bytes()) && !closed_)
      loop_.post([self = shared_from_this()] { self->receive(); });
    ++served_;
    handleIncomingMessage(words);
    --served_;
  }
  closeWhenAnswered();
}

void SorelRpcAdapterTcp::closeWhenAnswered() {
  if (!hasEnded_ || closed_ || !inbox_.empty()) return;
  // The peer can't answer any more. Its own requests may be waiting for that, and so may the simulation.
  const bool isOwing = !pendingRequestIds_.empty();
  if (isOwing || (peersIds_.empty() && connection_->unsentBytes() == 0)) connection_->close();
}

void SorelRpcAdapterTcp::handleIncomingMessage(const Words& words) {
  try {
    const Message message(words);
    if (stream.verbosity >= 3)
      tell("SorelRpcAdapterTcp::handleIncomingMessage(message=" + printJson(words, JsonFormat::Log) + ")");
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

void SorelRpcAdapterTcp::sorelHandleMessage(WordSpan words) {
  const Message message(words);
  if (message.kind == MessageKind::Request) {
    if (closed_) {
      return router_.sorelHandleMessage(
          makeErrorResponse(message.requestId, E_not_connected,
                            "Sorel TCP client/server is not connected to a server/client."));
    }
    pendingRequestIds_.push_back(message.requestId);
  }
  if (closed_) return;
  const auto peersId = peersIds_.find(message.requestId);
  if (message.kind != MessageKind::Response || peersId == peersIds_.end()) {
    connection_->send(stream.frame(words, sendIntegersAsObjects_));
    closeWhenAnswered();
    return waitForPeer();
  }
  connection_->send(stream.frame(withRequestId(words, peersId->second), sendIntegersAsObjects_));
  peersIds_.erase(peersId);
  closeWhenAnswered();
}

void SorelRpcAdapterTcp::waitForPeer() {
  const auto isRead = [this] { return closed_ || connection_->unsentBytes() <= sendBufferLimit(); };
  if (isRead() || std::exchange(waitsForPeer_, true)) return;
  tell("SorelRpcAdapterTcp: pendingSendDataSize (" + std::to_string(connection_->unsentBytes()) +
       ") exceeds limit " + std::to_string(sendBufferLimit()) + ", throttling");
  kt::TaskQueue& tasks = kt::TaskQueue::instance();
  // Nothing reports that a part was read. Waiting for everything would stop the simulation for seconds.
  while (!isRead() && !tasks.isStopping())  // or the simulation couldn't stop
    tasks.serveUntil(isRead, std::chrono::steady_clock::now() + std::chrono::milliseconds(1));
  waitsForPeer_ = false;
  serveInbox();  // before the next event, or a client that reads them too slowly would never be served
}

void SorelRpcAdapterTcp::connectionLost() {
  serveInbox();
  const auto ids = std::exchange(pendingRequestIds_, {});
  for (const uint64_t id : ids) {
    router_.sorelHandleMessage(
        makeErrorResponse(id, E_not_connected, "Connection lost while waiting for a response"));
  }
  router_.unregisterChannel(channelId_);
}

// --- Server ---

SorelTcpServer::SorelTcpServer(SorelConnectionInterface& router, uint16_t minPort, uint16_t maxPort)
    : verbosity_(kt::environmentNumber("SOREL_TCP_SERVER_VERBOSE")), loop_("TcpServerSock") {
  tell("::SorelTcpServer(): verbose logging enabled (level " + std::to_string(verbosity_) + ")");
  if (minPort == 0 || maxPort < minPort) {
    throw SorelInternalError("SorelTcpSocket::bindAndListen(): Invalid ports specified");
  }
  const bool remote = kt::environmentNumber("SOREL_ALLOW_REMOTE_CONNECTION") != 0;
  const auto reach = remote ? kt::SocketLoop::Reach::AnyHost : kt::SocketLoop::Reach::ThisHost;
  port_ = loop_.listen(
      minPort, maxPort, reach, [this, &router](std::shared_ptr<kt::SocketConnection> connection) {
        tell("::processEvents(): new incoming connection from " + connection->peerAddress());
        const auto adapter =
            std::make_shared<SorelRpcAdapterTcp>(router, loop_, std::move(connection), kLogName);
        adapter->stream.verbosity = verbosity_;
        adapter->start();
      });
  if (port_ == 0)
    throw SorelErrorException(E_socket_error, kt::formatText("No free port from %u to %u: %s", minPort,
                                                             maxPort, std::strerror(errno)));
  tell("::startServer(): started on port " + std::to_string(port_));
}

SorelTcpServer::~SorelTcpServer() { tell(": stopping and disconnecting from all clients"); }

void SorelTcpServer::tell(const std::string& text) const {
  if (verbosity_ > 0) sorelLogInfo(kLogName, "SorelTcpServer" + text + "\n");
}

}  // namespace sorel
