// The DHCP server of the user-mode network. It gives the target its address and the settings of the subnet.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "host/network/packet.h"
#include "peripherals/ethernet/mac_address.h"

namespace UserNetProxy {

class Stack;

class DHCPv4 {
 public:
  static constexpr uint16_t kServerPort = 67, kClientPort = 68;

  DHCPv4(Stack& stack, std::vector<std::string> searchList)
      : stack_(stack), searchList_(std::move(searchList)) {}

  void input(Bytes message);

 private:
  enum Type : uint8_t { Discover = 1, Offer, Request, Decline, Acknowledge, Refuse, Release, Inform };
  struct Lease {
    MacAddress client;
    uint64_t expiry;
  };
  /// What an answer needs from the client's message.
  struct Client {
    uint32_t transaction;
    Address relay;
    MacAddress mac;
    std::vector<uint8_t> requested;  // codes of options
  };

  std::optional<Address> addressFor(const MacAddress& client) const;
  bool lease(Address address, const MacAddress& client);
  void answer(Type type, const Client& client, Address destination, Address yours);

  Stack& stack_;
  const std::vector<std::string> searchList_;
  std::map<Address, Lease> leases_;
};

/// Encodes a list of domains for an option. An ending that names have in common is written only once. Names
/// that don't fit are left out.
std::vector<uint8_t> encodeDomains(const std::vector<std::string>& domains);

}  // namespace UserNetProxy
