#include "host/network/user_net.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>

#include "framework/text.h"

using namespace UserNetProxy;

namespace {

constexpr Address kLocalhost = INADDR_LOOPBACK;

std::optional<Address> parseAddress(const std::string& text) {
  in_addr address;
  if (inet_pton(AF_INET, text.c_str(), &address) != 1) return {};
  return ntohl(address.s_addr);
}

std::string toText(Address address) {
  return kt::formatText("%u.%u.%u.%u", address >> 24, address >> 16 & 0xFF, address >> 8 & 0xFF,
                        address & 0xFF);
}

/// "port" or "address:port".
struct Endpoint {
  Address address;
  uint16_t port;

  static std::optional<Endpoint> parse(const std::string& text, Address otherwise) {
    const size_t colon = text.rfind(':');
    const std::optional<Address> address =
        colon == text.npos ? otherwise : parseAddress(text.substr(0, colon));
    if (!address) return {};
    const int port = std::atoi(text.c_str() + (colon == text.npos ? 0 : colon + 1));
    return Endpoint{*address, static_cast<uint16_t>(port)};
  }
};

/// Takes the connections to a port of the host.
class PortListener final : public kt::LoopSocket {
 public:
  using Accepted = std::function<void(Address peer, uint16_t port, kt::FileDescriptor)>;
  PortListener(kt::FileDescriptor socket, Accepted accepted)
      : LoopSocket(std::move(socket)), accepted_(std::move(accepted)) {}

  short wanted() const override { return POLLIN; }
  void ready(short) override {
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    kt::FileDescriptor client(
        accept4(descriptor(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (client) accepted_(ntohl(peer.sin_addr.s_addr), ntohs(peer.sin_port), std::move(client));
  }

 private:
  const Accepted accepted_;
};

}  // namespace

std::optional<Subnet> UserNet::parseSubnet(const std::string& text) {
  for (int count = 4; count > 0; --count) {
    int bytes[4] = {}, prefix = 0, length = 0;
    bool fits = true;
    size_t at = 0;
    for (int i = 0; i < count && fits; ++i) {
      fits = std::sscanf(text.c_str() + at, "%d%n", &bytes[i], &length) == 1 &&
             text[at + length] == (i + 1 < count ? '.' : '/');
      at += length + 1;
    }
    if (!fits || std::sscanf(text.c_str() + at, "%d", &prefix) != 1) continue;
    prefix = prefix < 1 ? 24 : std::min(prefix, 29);
    Subnet subnet{.network = 0, .prefix = prefix};
    for (const int byte : bytes) subnet.network = subnet.network << 8 | (byte & 0xFF);
    subnet.network &= subnet.mask();
    return subnet;
  }
  return {};
}

NameSettings UserNet::parseNameSettings(const std::string& text) {
  NameSettings settings;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string key, value;
    words >> key;
    if (key == "nameserver" && words >> value) {
      if (const auto address = parseAddress(value)) settings.servers.push_back(*address);
    } else if (key == "search" || key == "domain") {
      settings.searchList.clear();  // the last one holds
      while (words >> value) settings.searchList.push_back(value);
    }
  }
  return settings;
}

void UserNet::onStart() {
  auto subnet = parseSubnet(settings_.subnet);
  if (!subnet) {
    report(kt::MessageLevel::Warning,
           "Unable to parse subnet specifier '" + settings_.subnet + "', using default '172.20.51.0/24'.");
    subnet.emplace();
  }
  std::ostringstream resolver;
  resolver << std::ifstream("/etc/resolv.conf").rdbuf();
  fromTarget_.takeAll();
  stack_.emplace(loop(), *subnet, parseNameSettings(resolver.str()), TCPOptions::parse(settings_.options),
                 [this](Bytes frame) { toTarget_.push(frame); });
  forwardPorts();
}

void UserNet::takeFrames() {
  for (const FrameQueue::Frame& frame : fromTarget_.takeAll()) stack_->ethernet.input(frame);
}

void UserNet::forwardPorts() {
  std::vector<std::string> forwarded;
  for (const std::string_view piece : kt::split(settings_.ports, ',')) {
    const size_t equals = piece.find('=');
    if (equals == piece.npos) {
      if (!piece.empty())
        report(kt::MessageLevel::Warning,
               "Unable to find '=' in port specification '" + std::string(piece) + "'");
      continue;
    }
    const std::string hostText(piece.substr(0, equals)), targetText(piece.substr(equals + 1));
    const auto host = Endpoint::parse(hostText, INADDR_ANY);
    const auto target = Endpoint::parse(targetText, stack_->ipv4.subnet().firstTarget());
    if (!host || !target) {
      report(kt::MessageLevel::Warning,
             "Unable to parse IP & Port specification '" + (host ? targetText : hostText) + "'");
      continue;
    }
    const uint16_t port = listen(host->address, host->port, target->address, target->port);
    if (!port) continue;
    if (port != host->port) {
      report(kt::MessageLevel::Info, "...binding to port " + std::to_string(port) + " instead");
    }
    forwarded.push_back(std::to_string(port) + "=" + targetText);
  }
  actualPorts_ = kt::join(forwarded, ",");
}

/// The port at which connections for the target are taken: the first free one, or 0.
uint16_t UserNet::listen(Address host, uint16_t port, Address target, uint16_t targetPort) {
  constexpr int kAttempts = 100;
  for (int i = 0; i < kAttempts && port + i <= 0xFFFF; ++i) {
    kt::FileDescriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    const int on = 1;  // else the connections of the last run keep the port for a minute
    setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{.sin_family = AF_INET,
                        .sin_port = htons(static_cast<uint16_t>(port + i)),
                        .sin_addr = {htonl(host)},
                        .sin_zero = {}};
    if (bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) ||
        ::listen(socket.get(), 5)) {
      const std::string number = std::to_string(port + i);
      report(kt::MessageLevel::Warning,
             "Unable to bind to " + (host ? "'" + toText(host) + ":" : std::string("port '")) + number + "'");
      continue;
    }
    socklen_t size = sizeof address;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
    auto accepted = [this, target, targetPort](Address peer, uint16_t peerPort, kt::FileDescriptor client) {
      // The target would take the host's own address for its own.
      if (peer == kLocalhost) peer = stack_->ipv4.subnet().hostAlias();
      stack_->tcp.accept({target, peer, targetPort, peerPort}, std::move(client));
    };
    auto listener = std::make_shared<PortListener>(std::move(socket), accepted);
    loop().post([this, listener] { loop().add(listener); });
    return ntohs(address.sin_port);
  }
  return 0;
}
