// The user-mode network: everything that the target meets beyond its Ethernet cable, without a network
// adapter of the host.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "framework/socket_loop.h"
#include "host/network/dhcp.h"
#include "host/network/ethernet.h"
#include "host/network/ipv4.h"
#include "host/network/packet.h"
#include "host/network/tcp.h"
#include "host/network/udp.h"

namespace UserNetProxy {

/// What the host knows of names.
struct NameSettings {
  std::vector<Address> servers;
  std::vector<std::string> searchList;
};

/// What an Ethernet controller takes off its host's hands, as bits of the bridge's setting.
enum Offload : uint32_t {
  LargeSends = 1 << 0,     // the target's segments can be of any size,
  LargeReceives = 1 << 2,  // those to it, too,
  WholeDatagrams = 1 << 3  // and so can datagrams to it
};

/// All of it belongs to the loop's thread, once the loop has been given its first frame.
class Stack {
 public:
  Stack(kt::SocketLoop& loop, Subnet subnet, NameSettings names, std::string_view tcpOptions,
        uint32_t offload, std::function<void(Bytes)> sendToTarget);

  uint64_t now() const;  // milliseconds since the network was made
  /// Shows a packet when QUARNEL_USERNET_DUMP names its label.
  void dump(std::string_view label, Bytes packet) const;

  kt::SocketLoop& loop;
  const uint32_t offload;
  const std::function<void(Bytes frame)> sendToTarget;

  Ethernet ethernet{*this};  // it takes the target's frames
  IPv4 ipv4;
  UDP udp{*this};
  TCP tcp;
  DHCPv4 dhcp;

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  std::vector<std::string> shown_;
};

}  // namespace UserNetProxy
