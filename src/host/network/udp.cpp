#include "host/network/udp.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <set>

#include "foundations/socket_loop.h"
#include "host/network/stack.h"

namespace UserNetProxy {

namespace {

constexpr size_t kHeader = 8;
constexpr size_t kMostFlows = 200;  // each needs a file descriptor
constexpr uint16_t kNameServerPort = 53;

}  // namespace

class UDP::Flow final : public kt::LoopSocket {
 public:
  Flow(UDP& udp, Key key)
      : LoopSocket(kt::FileDescriptor(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0))),
        udp_(udp),
        key_(key) {}

  uint64_t lastUse() const { return lastUse_; }

  /// The answer will come from the address that the target has used last for this name server.
  void sendToNameServer(Address server, Bytes data) {
    send(server, kNameServerPort, data);
    nameServers_.insert(server);
  }
  void send(Address destination, uint16_t port, Bytes data) {
    const sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(destination)}, .sin_zero = {}};
    sendto(descriptor(), data.data(), data.size(), MSG_NOSIGNAL, reinterpret_cast<const sockaddr*>(&address),
           sizeof address);
    lastUse_ = udp_.stack_.now();
    if (port == kNameServerPort) nameServers_.erase(destination);
  }

  short wanted() const override { return udp_.stack_.isPaused() ? 0 : POLLIN; }
  void ready(short) override {
    uint8_t data[65536];
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t count =
        recvfrom(descriptor(), data, sizeof data, 0, reinterpret_cast<sockaddr*>(&from), &size);
    if (count < 0) return;
    Address sender = ntohl(from.sin_addr.s_addr);
    const uint16_t port = ntohs(from.sin_port);
    if (port == kNameServerPort && nameServers_.contains(sender)) {
      sender = udp_.stack_.ipv4.nameServerAlias(sender);
    }
    udp_.output(sender, port, key_.first, key_.second, {data, size_t(count)});
    lastUse_ = udp_.stack_.now();
  }

 private:
  UDP& udp_;
  const Key key_;
  std::set<Address> nameServers_;  // that the target has asked through their aliases
  uint64_t lastUse_ = 0;
};

void UDP::input(Address source, Address destination, Bytes datagram) {
  stack_.dump("udpin", datagram);
  Cursor cursor(datagram);
  const uint16_t sourcePort = cursor.u16(), destinationPort = cursor.u16(), length = cursor.u16();
  const bool hasChecksum = cursor.u16() != 0;
  if (length < kHeader || length > datagram.size()) return;
  datagram = datagram.first(length);
  if (hasChecksum && IPv4::checksum(source, destination, Protocol::UDP, datagram) != 0) return;
  const Bytes data = datagram.subspan(kHeader);

  const Place place = stack_.ipv4.classify(destination);
  const bool isForUs = place == Place::Everyone || destination == stack_.ipv4.subnet().gateway();
  if (isForUs && sourcePort == DHCPv4::kClientPort && destinationPort == DHCPv4::kServerPort) {
    return stack_.dhcp.input(data);
  }
  const bool asksNameServer = place != Place::Remote;
  if (asksNameServer) {
    destination = destinationPort == kNameServerPort ? stack_.ipv4.nameServer(destination) : 0;
    if (!destination) return;
  }

  const std::shared_ptr<Flow> flow = flowOf({source, sourcePort});
  asksNameServer ? flow->sendToNameServer(destination, data) : flow->send(destination, destinationPort, data);
}

std::shared_ptr<UDP::Flow> UDP::flowOf(const Key& key) {
  // If the host had no descriptor left for a flow, a new one tries again.
  if (const auto found = flows_.find(key); found != flows_.end() && found->second->descriptor() >= 0)
    return found->second;
  if (flows_.size() == kMostFlows) {
    const auto idle =
        std::ranges::min_element(flows_, {}, [](const auto& entry) { return entry.second->lastUse(); });
    idle->second->release();
    flows_.erase(idle);
  }
  const auto flow = std::make_shared<Flow>(*this, key);
  flows_[key] = flow;
  stack_.loop.add(flow);
  return flow;
}

void UDP::output(Address source, uint16_t sourcePort, Address destination, uint16_t destinationPort,
                 Bytes data) {
  PacketBuffer datagram;
  datagram.u16(sourcePort).u16(destinationPort).u16(static_cast<uint16_t>(kHeader + data.size())).u16(0);
  datagram.append(data);
  const uint16_t checksum = IPv4::checksum(source, destination, Protocol::UDP, datagram);
  datagram.setU16(6, checksum ? checksum : 0xFFFF);  // 0 would mean that there is none
  stack_.dump("udpout", datagram);
  stack_.ipv4.output(source, destination, Protocol::UDP, datagram);
}

}  // namespace UserNetProxy
