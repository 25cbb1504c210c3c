// The lowest layer of the user-mode network: frames, and the hardware addresses of IPv4 addresses.
#pragma once

#include <deque>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "host/network/packet.h"
#include "peripherals/ethernet/mac_address.h"

namespace UserNetProxy {

class Stack;

/// Answers ARP requests for all addresses that can't be a target's, so that packets for them are sent here.
class Ethernet {
 public:
  explicit Ethernet(Stack& stack) : stack_(stack) {}

  void input(Bytes frame);
  /// If the destination's hardware address isn't known yet, asks for it with `sender` as the source.
  /// Meanwhile, the packet waits: browsers begin with several connections at once.
  void sendIPv4(Address sender, Address destination, Bytes packet);
  /// Tells the destination the hardware address of `sender`, as any host does that asks for the destination's
  /// own. Many targets keep only the latest of several packets until they know where to send them.
  void introduce(Address sender, Address destination);

 private:
  enum Type : uint16_t { IPv4 = 0x0800, ARP = 0x0806 };
  enum Operation : uint16_t { Request = 1, Reply = 2 };

  void inputARP(Cursor packet);
  void sendARP(Operation operation, Address sender, const MacAddress& targetMac, Address target);
  void send(const MacAddress& destination, Type type, Bytes payload);

  Stack& stack_;
  std::map<Address, MacAddress> known_;
  std::deque<std::pair<Address, std::vector<uint8_t>>> waiting_;  // the latest packets
  std::set<std::pair<Address, Address>> introduced_;
};

}  // namespace UserNetProxy
