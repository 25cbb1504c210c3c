#include "peripherals/ethernet/packet_pipe.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

namespace smsc {

namespace {

constexpr char kMagic = 'S';
constexpr size_t kHeader = 4, kLongestMessage = 2048;
constexpr uint8_t kSetupVersion = 1, kSetupSize = 28;

struct Server {
  std::string host = "127.0.0.1";
  std::string port = "4152";
};

Server parse(const std::string& text) {
  Server server;
  const size_t colon = text.find(':');
  if (colon != text.npos && colon > 0) server.host = text.substr(0, colon);
  const std::string port = text.substr(colon == text.npos ? 0 : colon + 1);
  if (port.empty()) return server;
  const unsigned long number = std::strtoul(port.c_str(), nullptr, 10);
  if (number < 1024 || number > 65535) throw std::runtime_error("the port isn't between 1024 and 65535");
  server.port = std::to_string(number);
  return server;
}

}  // namespace

std::unique_ptr<PktPipe> PktPipe::connect(const std::string& address, kt::FrameQueue& arrived) {
  const Server server = parse(address);
  const addrinfo wanted{.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (const int error = getaddrinfo(server.host.c_str(), server.port.c_str(), &wanted, &found)) {
    throw std::runtime_error("Failed to get address for " + server.host + " (" + gai_strerror(error) + ")");
  }
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> all(found, freeaddrinfo);
  kt::FileDescriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (::connect(socket.get(), found->ai_addr, found->ai_addrlen)) {
    throw std::runtime_error("Failed to connect to port " + server.port + " (" + std::strerror(errno) + ")");
  }
  fcntl(socket.get(), F_SETFL, O_NONBLOCK);
  return std::unique_ptr<PktPipe>(new PktPipe(std::move(socket), arrived));
}

PktPipe::PktPipe(kt::FileDescriptor socket, kt::FrameQueue& arrived) : arrived_(arrived) {
  connection_ = std::make_shared<kt::SocketConnection>(loop_, std::move(socket));
  connection_->sendsSparingly = true;
  connection_->sendAtOnce();
  connection_->onData = [this] { readMessages(); };
  connection_->onClosed = [] { std::puts("Connection Closed."); };
  loop_.add(connection_);
}

void PktPipe::configure(const Setup& setup) {
  if (setup == setup_) return;
  setup_ = setup;
  std::vector<uint8_t> record{
      kSetupVersion, 0, 0, 0, kSetupSize, 0, 0, 0, setup.promiscuous, setup.receives, setup.allMulticasts};
  record.insert(record.end(), setup.multicastTable.begin(), setup.multicastTable.end());
  record.insert(record.end(), setup.station.begin(), setup.station.end());
  record.resize(kSetupSize);
  send(ClientSetup, record);
}

void PktPipe::send(std::span<const uint8_t> frame) {
  // If the server is too slow, frames are lost, as on any network. The connection stays.
  if (connection_->unsentBytes() > connection_->outputLimit / 2) return;
  std::vector<uint8_t> payload(2);  // no status
  payload.insert(payload.end(), frame.begin(), frame.end());
  send(Data, payload);
}

void PktPipe::catchUp() {
  loop_.catchUp([this] { connection_->sendAtOnce(); });
}

void PktPipe::send(Type type, std::span<const uint8_t> payload) {
  std::string message{kMagic, static_cast<char>(type), static_cast<char>(payload.size()),
                      static_cast<char>(payload.size() >> 8)};
  message.append(payload.begin(), payload.end());
  connection_->send(std::move(message));
}

void PktPipe::readMessages() {
  std::string_view rest = connection_->input;
  while (const size_t size = readMessage(rest)) rest.remove_prefix(size);
  connection_->input.erase(0, connection_->input.size() - rest.size());
}

/// Returns the size of the first message, or 0 if it isn't complete.
size_t PktPipe::readMessage(std::string_view input) {
  const auto byteAt = [&input](size_t at) { return static_cast<uint8_t>(input[at]); };
  if (input.size() < kHeader) return 0;
  const size_t size = kHeader + (byteAt(2) | byteAt(3) << 8);
  const bool isWrong = input[0] != kMagic;
  if (isWrong) {
    std::puts("Invalid message received. Aborting connection.");
  } else if (size > kLongestMessage) {
    std::printf("Message too long at %zu. Only space for %zu\n", size, kLongestMessage);
  }
  if (isWrong || size > kLongestMessage || byteAt(1) == Close) {
    connection_->close();
    return input.size();
  }
  if (input.size() < size) return 0;

  if (byteAt(1) == ServerWelcome) wasWelcomed_ = true;
  if (byteAt(1) == Data && wasWelcomed_ && size > kHeader + 2)
    arrived_.push({reinterpret_cast<const uint8_t*>(input.data()) + kHeader, size - kHeader});
  return size;
}

}  // namespace smsc
