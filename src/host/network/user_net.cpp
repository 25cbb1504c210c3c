#include "host/network/user_net.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>

#include "foundations/text.h"

using namespace UserNetProxy;

namespace {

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
    const long port = std::strtol(text.c_str() + (colon == text.npos ? 0 : colon + 1), nullptr, 10);
    if (port < 0 || port > 0xFFFF) return {};
    return Endpoint{*address, static_cast<uint16_t>(port)};
  }
};

}  // namespace

std::optional<Subnet> UserNet::parseSubnet(const std::string& text) {
  Subnet subnet{.network = 0, .prefix = 0};
  const char* rest = text.c_str();
  char separator = '.';
  for (int shift = 24; shift >= 0 && separator == '.'; shift -= 8) {
    int byte, length;
    if (std::sscanf(rest, "%d%c%n", &byte, &separator, &length) != 2) return {};
    subnet.network |= (byte & 0xFF) << shift;
    rest += length;
  }
  if (separator != '/' || std::sscanf(rest, "%d", &subnet.prefix) != 1) return {};
  subnet.prefix = subnet.prefix < 1 ? 24 : std::min(subnet.prefix, 29);
  subnet.network &= subnet.mask();
  return subnet;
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
      settings.searchList.clear();  // only the last one counts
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
  loop().leaveSocketsToOthers([this] { hostEvent_.raise(); });
  stack_.emplace(loop(), scheduler_, *subnet, parseNameSettings(resolver.str()), settings_.options, offload(),
                 [this](Bytes frame) { toTarget_.push(frame); });
  forwardPorts();
}

bool UserNet::onFrame(std::span<const uint8_t> frame) {
  if (!kt::FrameQueue::isPossible(frame)) return false;
  if (stack_) stack_->ethernet.input(frame);
  return true;
}

void UserNet::forwardPorts() {
  std::vector<std::string> forwarded;
  std::string_view ports = settings_.ports;
  if (ports.ends_with(',')) ports.remove_suffix(1);
  for (const std::string_view piece : kt::split(ports, ',')) {
    const size_t equals = piece.find('=');
    if (equals == piece.npos) {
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

/// Accepts connections for the target on the first free port, starting with `port`. Returns that port, or 0.
uint16_t UserNet::listen(Address host, uint16_t port, Address target, uint16_t targetPort) {
  const auto accepted = [this, target, targetPort](Address peer, uint16_t peerPort,
                                                   kt::FileDescriptor client) {
    // For the target, a loopback address would mean the target itself.
    if (peer >> 24 == IN_LOOPBACKNET) peer = stack_->ipv4.subnet().hostAlias();
    stack_->tcp.accept({target, peer, targetPort, peerPort}, std::move(client));
  };
  constexpr int kAttempts = 100;
  for (int i = 0; i < kAttempts && port + i <= 0xFFFF; ++i) {
    if (const uint16_t taken = loop().listen(host, static_cast<uint16_t>(port + i), accepted)) return taken;
    const bool isTaken = errno == EADDRINUSE;
    const std::string reason = isTaken ? "" : std::string(": ") + std::strerror(errno);
    report(kt::MessageLevel::Warning, "Unable to bind to " +
                                          (host ? "'" + toText(host) + ":" : std::string("port '")) +
                                          std::to_string(port + i) + "'" + reason);
    if (!isTaken) break;  // the next ports would fail as well
  }
  return 0;
}
