// The network layer of the user-mode network: addresses, packets and their fragments, and ICMP messages.
#pragma once

#include <map>
#include <tuple>
#include <vector>

#include "host/network/packet.h"

namespace UserNetProxy {

class Stack;

enum class Protocol : uint8_t { ICMP = 1, TCP = 6, UDP = 17 };

/// Where an address belongs. `None` is for addresses that only have a meaning inside a machine.
enum class Place { Remote, Everyone, Ours, Target, None };

/// The addresses of the virtual subnet: the target's at the start, the network's own at the end.
struct Subnet {
  Address network = 0xAC143300;  // 172.20.51.0
  int prefix = 24;

  Address mask() const { return ~Address{0} << (32 - prefix); }
  Address broadcast() const { return network | ~mask(); }
  Address gateway() const { return broadcast() - 1; }
  /// Replaces the host's loopback addresses: for the target, they would mean the target itself.
  Address hostAlias() const { return broadcast() - 2; }
  Address firstTarget() const { return network + 1; }
  uint32_t poolSize() const { return (broadcast() - network + 1) / 2 - 1; }
};

class IPv4 {
 public:
  /// The target reaches each of the host's name servers through an alias, an address of the subnet. The first
  /// alias is the gateway.
  IPv4(Stack& stack, Subnet subnet, std::vector<Address> nameServers);

  const Subnet& subnet() const { return subnet_; }
  Place classify(Address address) const;
  const std::vector<Address>& nameServerAliases() const { return aliases_; }
  /// These convert an alias into the address of the host's name server, and back. 0 means that there is none.
  Address nameServer(Address alias) const;
  Address nameServerAlias(Address server) const;

  void input(Cursor packet);
  void output(Address source, Address destination, Protocol protocol, Bytes payload);
  /// The checksum of a TCP segment or a datagram, which also covers the addresses. It is 0 if the payload
  /// contains the correct one.
  static uint16_t checksum(Address source, Address destination, Protocol protocol, Bytes payload);

  enum class Problem { TimeExceeded = 0x0B00, HostUnreachable = 0x0301, ProtocolUnreachable = 0x0302 };
  /// Tells the sender of a packet about a problem with it. `quote` is the start of the packet.
  void sendProblem(Problem problem, Bytes quote);

 private:
  /// The fragments of a packet that isn't complete yet.
  struct Fragments {
    uint64_t deadline = ~uint64_t{0};
    std::vector<uint8_t> data;
    std::vector<bool> present;
    size_t length = ~size_t{0};  // unknown until the last fragment arrives
  };
  using FragmentKey = std::tuple<Address, Address, uint16_t>;

  void deliver(uint8_t protocol, Address source, Address destination, Bytes payload, Bytes quote);
  bool assemble(const FragmentKey& key, uint16_t flagsAndOffset, uint8_t timeToLive, Bytes payload,
                std::vector<uint8_t>& whole);
  void inputICMP(Address source, Address destination, Bytes message, Bytes quote);
  void outputICMP(Address source, Address destination, PacketBuffer message);

  Stack& stack_;
  const Subnet subnet_;
  std::vector<Address> nameServers_;
  std::vector<Address> aliases_;  // of the name servers, in their order
  Address firstOfOurs_;
  uint16_t identification_ = 0;
  std::map<FragmentKey, Fragments> fragments_;
};

}  // namespace UserNetProxy
