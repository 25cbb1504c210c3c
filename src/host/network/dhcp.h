// Gives the target its address, and all else that it has to know of the virtual subnet.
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
  DHCPv4(Stack& stack, std::vector<std::string> searchList)
      : stack_(stack), searchList_(std::move(searchList)) {}

  void input(Bytes message);

 private:
  enum Type : uint8_t { Discover = 1, Offer, Request, Decline, Acknowledge, Refuse, Release, Inform };
  struct Lease {
    MacAddress client;
    uint64_t expiry;
  };
  /// What an answer repeats of the message.
  struct Client {
    uint32_t transaction;
    Address relay;
    MacAddress mac;
    std::vector<uint8_t> wishes;  // codes of options
  };

  std::optional<Address> addressFor(const MacAddress& client) const;
  bool lease(Address address, const MacAddress& client);
  void answer(Type type, const Client& client, Address destination, Address yours);

  Stack& stack_;
  const std::vector<std::string> searchList_;
  std::map<Address, Lease> leases_;
};

/// A list of domains as the protocol carries it: an end that two names share is written once. As many names
/// as fit into an option.
std::vector<uint8_t> encodeDomains(const std::vector<std::string>& domains);

}  // namespace UserNetProxy
