// The user-mode network: everything that the target can reach through its Ethernet cable. It needs no network
// adapter of the host.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "foundations/socket_loop.h"
#include "host/network/dhcp.h"
#include "host/network/ethernet.h"
#include "host/network/ipv4.h"
#include "host/network/packet.h"
#include "host/network/tcp.h"
#include "host/network/udp.h"
#include "time/scheduler.h"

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

/// Keeps the target's time. So only the simulation thread uses it, in the loop's serve(), until the loop
/// stops.
class Stack {
 public:
  Stack(kt::SocketLoop& loop, kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler, Subnet subnet,
        NameSettings names, std::string_view tcpOptions, uint32_t offload,
        std::function<void(Bytes)> sendToTarget);

  /// While the target stands still, nothing arrives. Otherwise, it would depend on the host's threads how
  /// much of what a peer sends meanwhile arrives at a time.
  void pause();
  void resume() { isPaused_ = false; }
  bool isPaused() const { return isPaused_; }

  uint64_t now() const;  // milliseconds of simulated time since the network was created
  std::unique_ptr<kt::v1_scheduler::Timer> createTimer(kt::SocketLoop::Task expired);
  void setTimer(kt::v1_scheduler::Timer& timer, uint64_t time) const;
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
  kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler_;
  const uint64_t start_;
  bool isPaused_ = false;
  std::vector<std::string> shown_;
};

}  // namespace UserNetProxy
