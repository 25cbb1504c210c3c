// Datagrams of the target, relayed through sockets of the host.
#pragma once

#include <map>
#include <memory>
#include <utility>

#include "host/network/packet.h"

namespace UserNetProxy {

class Stack;

class UDP {
 public:
  explicit UDP(Stack& stack) : stack_(stack) {}

  void input(Address source, Address destination, Bytes datagram);
  void output(Address source, uint16_t sourcePort, Address destination, uint16_t destinationPort, Bytes data);

 private:
  /// One port of the target, with a socket of the host for everything that it sends and receives.
  class Flow;
  using Key = std::pair<Address, uint16_t>;
  std::shared_ptr<Flow> flowOf(const Key& key);

  Stack& stack_;
  std::map<Key, std::shared_ptr<Flow>> flows_;
};

}  // namespace UserNetProxy
