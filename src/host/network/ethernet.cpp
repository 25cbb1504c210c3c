#include "host/network/ethernet.h"

#include <algorithm>

#include "host/network/stack.h"

namespace UserNetProxy {

namespace {

constexpr MacAddress kOurs{0x0A, 0x3C, 0x51, 0xEF, 0xFF, 0xFF};
constexpr MacAddress kEveryone{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
// In ARP packets. The addresses have 6 bytes for Ethernet, and 4 for IPv4.
constexpr uint16_t kEthernet = 1, kAddressLengths = 0x0604;
constexpr size_t kMostAddresses = 256, kMostWaiting = 256;  // limit the memory that a target can use

MacAddress readMac(Cursor& packet) {
  MacAddress address;
  std::ranges::copy(packet.take(address.size()), address.begin());
  return address;
}

}  // namespace

void Ethernet::input(Bytes frame) {
  stack_.dump("etherin", frame);
  try {
    Cursor packet(frame);
    const MacAddress destination = readMac(packet);
    readMac(packet);
    const uint16_t type = packet.u16();
    if (destination != kOurs && destination != kEveryone) return;
    if (type == IPv4) stack_.ipv4.input(packet);
    if (type == ARP) inputARP(packet);
  } catch (const DecodingFailure&) {
  }
}

void Ethernet::inputARP(Cursor packet) {
  stack_.dump("arpin", packet.rest());
  if (packet.u16() != kEthernet || packet.u16() != IPv4 || packet.u16() != kAddressLengths) return;
  const uint16_t operation = packet.u16();
  const MacAddress senderMac = readMac(packet);
  const Address sender = packet.u32();
  readMac(packet);
  const Address target = packet.u32();
  if (known_.size() == kMostAddresses && !known_.contains(sender)) known_.erase(known_.begin());
  known_[sender] = senderMac;
  const Place place = stack_.ipv4.classify(target);
  if (operation == Request && (place == Place::Remote || place == Place::Ours)) {
    sendARP(Reply, target, senderMac, sender);
  }
  for (const auto& [destination, waiting] : waiting_)
    if (destination == sender) send(senderMac, IPv4, waiting);
  std::erase_if(waiting_, [sender](const auto& waiting) { return waiting.first == sender; });
}

void Ethernet::sendARP(Operation operation, Address sender, const MacAddress& targetMac, Address target) {
  PacketBuffer packet;
  packet.u16(kEthernet).u16(IPv4).u16(kAddressLengths).u16(operation);
  packet.append(kOurs).u32(sender).append(targetMac).u32(target);
  stack_.dump("arpout", packet);
  send(targetMac, ARP, packet);
}

void Ethernet::sendIPv4(Address sender, Address destination, Bytes packet) {
  if (stack_.ipv4.classify(destination) == Place::Everyone) return send(kEveryone, IPv4, packet);
  const auto known = known_.find(destination);
  if (known == known_.end()) {
    if (waiting_.size() == kMostWaiting) waiting_.pop_front();
    waiting_.emplace_back(destination, std::vector(packet.begin(), packet.end()));
    return sendARP(Request, sender, kEveryone, destination);
  }
  send(known->second, IPv4, packet);
}

void Ethernet::introduce(Address sender, Address destination) {
  const auto known = known_.find(destination);
  if (known != known_.end() && introduced_.emplace(sender, destination).second)
    sendARP(Request, sender, known->second, destination);
}

void Ethernet::send(const MacAddress& destination, Type type, Bytes payload) {
  PacketBuffer frame;
  frame.append(destination).append(kOurs).u16(type).append(payload);
  stack_.dump("etherout", frame);
  stack_.sendToTarget(frame);
}

}  // namespace UserNetProxy
