#include "debug/sorel/transport/service_client.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace sorel {

namespace {

constexpr std::chrono::milliseconds kPatience{1000};
constexpr const char* kLogName = "framework.ServiceClient";
constexpr const char* kFailure = "Failed to connect to SorelService";

[[noreturn]] void fail(int32_t code) { throw SorelErrorException(code, kFailure); }

int32_t codeOf(int error) {
  return error == ETIMEDOUT ? E_timeout : error == ECONNREFUSED ? E_connection_refused : E_socket_error;
}

kt::FileDescriptor connectTo(const std::string& hostname, uint16_t port) {
  addrinfo hints{};
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* address = nullptr;
  if (getaddrinfo(hostname.c_str(), std::to_string(port).c_str(), &hints, &address) != 0)
    fail(E_socket_error);
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(address, &freeaddrinfo);
  kt::FileDescriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  const int on = 1;
  setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  if (connect(socket.get(), address->ai_addr, address->ai_addrlen) != 0) {
    if (errno != EINPROGRESS) fail(codeOf(errno));
    pollfd writable{socket.get(), POLLOUT, 0};
    if (poll(&writable, 1, kPatience.count()) <= 0) fail(E_timeout);
    int error = 0;
    socklen_t size = sizeof error;
    getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size);
    if (error != 0) fail(codeOf(error));
  }
  return socket;
}

/// Blocks until the server has agreed on a format.
void shakeHands(int socket, MessageStream& stream, std::string& input) {
  const std::string request = stream.openAsClient();
  if (send(socket, request.data(), request.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(request.size())) {
    fail(E_socket_error);
  }
  bool refused = false;
  stream.onReply = [](auto) {};
  stream.onClose = [&] { refused = true; };
  const auto deadline = std::chrono::steady_clock::now() + kPatience;
  while (!stream.isOpen()) {
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    pollfd readable{socket, POLLIN, 0};
    if (left.count() <= 0 || poll(&readable, 1, left.count()) <= 0) fail(E_timeout);
    char byte;  // one at a time, so that the first messages stay in the socket for the loop
    if (recv(socket, &byte, 1, 0) != 1) fail(E_socket_error);
    input += byte;
    stream.take(input);
    if (refused) fail(E_not_compatible);
  }
}

std::string keyOf(const std::string& hostname, uint16_t port) {
  return hostname + ":" + std::to_string(port);
}

}  // namespace

void SorelServiceClient::connectService(const std::string& hostname, uint16_t port) {
  const auto verbosity = kt::environmentNumber("SOREL_TCP_CLIENT_VERBOSE");
  const auto logInfo = [verbosity](const std::string& text) {
    if (verbosity > 0) sorelLogInfo(kLogName, "SorelServiceClient::connectService(" + text + "\n");
  };
  logInfo(kt::formatText("hostname=%s, port=%u, timeout=%d) enter", hostname.c_str(), port,
                         int(kPatience.count())));
  try {
    connect(hostname, port, verbosity);
    logInfo("): leave (E_ok)");
  } catch (const SorelErrorException& error) {
    logInfo("): leave (" + errorCodeText(error.getCode()) + ")");
    throw;
  }
}

void SorelServiceClient::connect(const std::string& hostname, uint16_t port, unsigned verbosity) {
  auto& known = connections_[keyOf(hostname, port)];
  if (const auto adapter = known.lock(); adapter && adapter->isConnected()) fail(E_already_connected);
  kt::FileDescriptor socket = connectTo(hostname, port);
  MessageStream stream;
  stream.verbosity = verbosity;
  stream.onInfo = [](const std::string& text) { sorelLogInfo(kLogName, text + "\n"); };
  std::string input;
  shakeHands(socket.get(), stream, input);
  const auto connection = std::make_shared<kt::SocketConnection>(loop_, std::move(socket));
  const auto adapter =
      std::make_shared<SorelRpcAdapterTcp>(router_, loop_, connection, std::move(stream), kLogName);
  known = adapter;
  loop_.post([this, connection, adapter] {
    loop_.add(connection);
    adapter->start();
  });
}

void SorelServiceClient::disconnectService(const std::string& hostname, uint16_t port) {
  const auto connection = connections_.extract(keyOf(hostname, port));
  const auto adapter = connection ? connection.mapped().lock() : nullptr;
  if (!adapter || !adapter->isConnected()) {
    throw SorelErrorException(E_not_connected, "Failed to disconnect from SorelService.");
  }
  adapter->disconnect();
}

}  // namespace sorel
