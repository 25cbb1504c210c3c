// The lowest layer of the user-mode network: frames, and the hardware addresses behind IPv4 addresses.
#pragma once

#include <map>
#include <vector>

#include "host/network/packet.h"
#include "peripherals/ethernet/mac_address.h"

namespace UserNetProxy {

class Stack;

/// Answers for every address but the target's own, so that the target sends us all that leaves it.
class Ethernet {
 public:
  explicit Ethernet(Stack& stack) : stack_(stack) {}

  void input(Bytes frame);
  /// `sender` is the address that asks for the destination's hardware address when we don't know it yet. The
  /// last packet waits for the answer.
  void sendIPv4(Address sender, Address destination, Bytes packet);

 private:
  enum Type : uint16_t { IPv4 = 0x0800, ARP = 0x0806 };
  enum Operation : uint16_t { Request = 1, Reply = 2 };

  void inputARP(Cursor packet);
  void sendARP(Operation operation, Address sender, const MacAddress& targetMac, Address target);
  void send(const MacAddress& destination, Type type, Bytes payload);

  Stack& stack_;
  std::map<Address, MacAddress> known_;
  std::map<Address, std::vector<uint8_t>> waiting_;
};

}  // namespace UserNetProxy
