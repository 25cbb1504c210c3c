// The user-mode network: everything that the target can reach through its Ethernet cable. It needs no network
// adapter of the host.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "foundations/socket_loop.h"
#include "host/network/dhcp.h"
#include "host/network/ethernet.h"
#include "host/network/ipv4.h"
#include "host/network/packet.h"
#include "host/network/tcp.h"
#include "host/network/udp.h"

namespace UserNetProxy {

/// The host's settings for name resolution.
struct NameSettings {
  std::vector<Address> servers;
  std::vector<std::string> searchList;
};

/// What the Ethernet controller does for its software, as bits of the bridge's setting.
enum Offload : uint32_t {
  LargeSends = 1 << 0,     // segments from the target can have any size
  LargeReceives = 1 << 2,  // segments to the target can have any size
  WholeDatagrams = 1 << 3  // datagrams to the target can have any size
};

/// Only the loop's thread may use it once the loop has got its first frame.
class Stack {
 public:
  Stack(kt::SocketLoop& loop, Subnet subnet, NameSettings names, std::string_view tcpOptions,
        uint32_t offload, std::function<void(Bytes)> sendToTarget);

  /// While the target stands still, its network does, too: nothing arrives, and no time passes. Otherwise, it
  /// would depend on the host's threads how much of what a peer sends meanwhile arrives at a time.
  void pause();
  void resume();
  bool isPaused() const { return pausedAt_.has_value(); }

  uint64_t now() const;  // milliseconds since the network was created, without pauses
  /// Prints a packet if QUARNEL_USERNET_DUMP contains its label.
  void dump(std::string_view label, Bytes packet) const;

  kt::SocketLoop& loop;
  const uint32_t offload;
  const std::function<void(Bytes frame)> sendToTarget;

  Ethernet ethernet{*this};  // receives the target's frames
  IPv4 ipv4;
  UDP udp{*this};
  TCP tcp;
  DHCPv4 dhcp;

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point start_ = Clock::now();
  std::optional<Clock::time_point> pausedAt_;
  std::vector<std::string> shown_;
};

}  // namespace UserNetProxy
