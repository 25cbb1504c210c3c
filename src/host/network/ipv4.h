// The network layer of the user-mode network: who has which address, packets and their fragments, and the
// messages about them.
#pragma once

#include <map>
#include <tuple>
#include <vector>

#include "host/network/packet.h"

namespace UserNetProxy {

class Stack;

enum class Protocol : uint8_t { ICMP = 1, TCP = 6, UDP = 17 };

/// Where an address belongs. Those of no place mean something only within a machine.
enum class Place { Remote, Everyone, Ours, Target, None };

/// The addresses of the virtual subnet. The target's come first, ours are at the end.
struct Subnet {
  Address network = 0xAC143300;  // 172.20.51.0
  int prefix = 24;

  Address mask() const { return ~Address{0} << (32 - prefix); }
  Address broadcast() const { return network | ~mask(); }
  Address gateway() const { return broadcast() - 1; }
  /// In place of the host's own address, which has no meaning on the other side.
  Address hostAlias() const { return broadcast() - 2; }
  Address firstTarget() const { return network + 1; }
  uint32_t poolSize() const { return (broadcast() - network + 1) / 2 - 1; }
};

class IPv4 {
 public:
  /// The target reaches the host's name servers at addresses of ours: the first at the gateway's.
  IPv4(Stack& stack, Subnet subnet, std::vector<Address> nameServers);

  const Subnet& subnet() const { return subnet_; }
  Place classify(Address address) const;
  const std::vector<Address>& nameServerAliases() const { return aliases_; }
  /// The host's name server behind an address of ours, and the way back; 0 when there is none.
  Address nameServer(Address alias) const;
  Address nameServerAlias(Address server) const;

  void input(Cursor packet);
  void output(Address source, Address destination, Protocol protocol, Bytes payload);
  /// Over a payload and what stands in for its header; 0 when the payload contains the right one.
  static uint16_t checksum(Address source, Address destination, Protocol protocol, Bytes payload);

  enum class Problem { TimeExceeded = 0x0B00, HostUnreachable = 0x0301, ProtocolUnreachable = 0x0302 };
  /// Tells the sender of a packet, whose start is quoted, about a problem with it.
  void sendProblem(Problem problem, Bytes quote);

 private:
  /// Fragments of a packet on their way to being whole.
  struct Fragments {
    uint64_t deadline = ~uint64_t{0};
    std::vector<uint8_t> data;
    std::vector<bool> present;
    size_t length = ~size_t{0};  // not known before the last fragment
  };
  using FragmentKey = std::tuple<Address, Address, uint16_t>;

  void deliver(uint8_t protocol, Address source, Address destination, Bytes payload, Bytes quote);
  bool assemble(const FragmentKey& key, uint16_t flagsAndOffset, uint8_t secondsToLive, Bytes payload,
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
