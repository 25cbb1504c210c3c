#include "host/network/ethernet.h"

#include <algorithm>

#include "host/network/stack.h"

namespace UserNetProxy {

namespace {

constexpr MacAddress kOurs{0x0A, 0x3C, 0x51, 0xEF, 0xFF, 0xFF};
constexpr MacAddress kEveryone{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
// In ARP packets. The addresses have 6 bytes for Ethernet, and 4 for IPv4.
constexpr uint16_t kEthernet = 1, kAddressLengths = 0x0604;
constexpr size_t kMostAddresses = 256;  // limits the memory that a target can use

/// The value for an address. If the table is full, another address loses its value.
template <class Value>
Value& valueFor(Address address, std::map<Address, Value>& values) {
  if (values.size() == kMostAddresses && !values.contains(address)) values.erase(values.begin());
  return values[address];
}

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
  valueFor(sender, known_) = senderMac;
  const Place place = stack_.ipv4.classify(target);
  if (operation == Request && (place == Place::Remote || place == Place::Ours)) {
    sendARP(Reply, target, senderMac, sender);
  }
  if (const auto waited = waiting_.extract(sender)) send(senderMac, IPv4, waited.mapped());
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
    valueFor(destination, waiting_).assign(packet.begin(), packet.end());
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
