#include "host/network/ipv4.h"

#include <netinet/in.h>

#include <algorithm>

#include "host/network/stack.h"

namespace UserNetProxy {

namespace {

constexpr size_t kHeader = 20;
// The places of fields in the header.
constexpr size_t kLengthAt = 2, kFragmentAt = 6, kProtocolAt = 9, kChecksumAt = 10, kSourceAt = 12;
constexpr size_t kLongestPacket = 65535;
constexpr size_t kLongestInFrame = 1500;
constexpr size_t kQuotedData = 64;
constexpr size_t kMostFragmentedPackets = 16;  // limits the memory that a target can use
constexpr uint16_t kMoreFragments = 0x2000;
constexpr uint16_t kFragmentOffset = 0x1FFF;  // in units of 8 bytes

}  // namespace

IPv4::IPv4(Stack& stack, Subnet subnet, std::vector<Address> nameServers)
    : stack_(stack),
      subnet_(subnet),
      nameServers_(std::move(nameServers)),
      firstOfOurs_(subnet.hostAlias() - 1) {
  const Address endOfPool = subnet_.firstTarget() + subnet_.poolSize();
  for (size_t i = 0; i < nameServers_.size() && firstOfOurs_ >= endOfPool; ++i) {
    aliases_.push_back(i == 0 ? subnet_.gateway() : firstOfOurs_--);
  }
  firstOfOurs_ = std::max(firstOfOurs_, endOfPool);
  nameServers_.resize(aliases_.size());
}

Place IPv4::classify(Address address) const {
  if (address == ~Address{0} || address == subnet_.broadcast()) return Place::Everyone;
  if ((address & subnet_.mask()) == subnet_.network)
    return address >= firstOfOurs_ ? Place::Ours : Place::Target;
  // On the host, these addresses mean the host itself. They would give the target access to services that
  // only the host's own users may use.
  return address >> 24 == 0 || address >> 24 == IN_LOOPBACKNET ? Place::None : Place::Remote;
}

Address IPv4::nameServer(Address alias) const {
  const auto found = std::ranges::find(aliases_, alias);
  return found == aliases_.end() ? 0 : nameServers_[found - aliases_.begin()];
}

Address IPv4::nameServerAlias(Address server) const {
  const auto found = std::ranges::find(nameServers_, server);
  return found == nameServers_.end() ? 0 : aliases_[found - nameServers_.begin()];
}

uint16_t IPv4::checksum(Address source, Address destination, Protocol protocol, Bytes payload) {
  const uint32_t header = (source >> 16) + (source & 0xFFFF) + (destination >> 16) + (destination & 0xFFFF) +
                          static_cast<uint32_t>(protocol) + static_cast<uint32_t>(payload.size());
  return internetChecksum(payload, header);
}

void IPv4::input(Cursor packet) {
  const Bytes whole = packet.rest();
  const uint8_t versionAndWords = packet.u8();
  packet.u8();
  const uint16_t length = packet.u16();
  const uint16_t identification = packet.u16();
  const uint16_t flagsAndOffset = packet.u16();
  const uint8_t timeToLive = packet.u8();
  const uint8_t protocol = packet.u8();
  packet.u16();
  const Address source = packet.u32();
  const Address destination = packet.u32();

  const bool isFragment = flagsAndOffset & (kMoreFragments | kFragmentOffset);
  stack_.dump(isFragment ? "ipv4fragin" : "ipv4in", whole);
  const size_t header = 4 * (versionAndWords & 0xF);
  if (versionAndWords >> 4 != 4 || header < kHeader || length < header || length > whole.size()) return;
  if (internetChecksum(whole.first(header)) != 0) return;
  const Bytes quote = whole.first(std::min<size_t>(length, header + kQuotedData));
  const Bytes payload = whole.subspan(header, length - header);

  if (timeToLive == 0) return sendProblem(Problem::TimeExceeded, quote);
  if (!isFragment) return deliver(protocol, source, destination, payload, quote);
  std::vector<uint8_t> assembled;
  if (assemble({source, destination, identification}, flagsAndOffset, timeToLive, payload, assembled)) {
    PacketBuffer complete;
    complete.append(whole.first(header)).append(assembled);
    complete.setU16(kLengthAt, static_cast<uint16_t>(complete.size()));
    complete.setU16(kFragmentAt, 0);
    complete.setU16(kChecksumAt, 0);
    complete.setU16(kChecksumAt, internetChecksum(Bytes(complete).first(header)));
    stack_.dump("ipv4in", complete);
    deliver(protocol, source, destination, assembled, quote);
  }
}

bool IPv4::assemble(const FragmentKey& key, uint16_t flagsAndOffset, uint8_t timeToLive, Bytes payload,
                    std::vector<uint8_t>& whole) {
  const size_t offset = 8 * (flagsAndOffset & kFragmentOffset), end = offset + payload.size();
  if (end > kLongestPacket) return false;
  const uint64_t now = stack_.now();
  std::erase_if(fragments_, [now](const auto& entry) { return entry.second.deadline <= now; });
  if (!fragments_.contains(key) && fragments_.size() == kMostFragmentedPackets) {
    fragments_.erase(
        std::ranges::min_element(fragments_, {}, [](const auto& entry) { return entry.second.deadline; }));
  }

  Fragments& packet = fragments_[key];
  packet.deadline = std::min(packet.deadline, now + 1000 * timeToLive);
  if (packet.data.size() < end) {
    packet.data.resize(end);
    packet.present.resize(end);
  }
  std::ranges::copy(payload, packet.data.begin() + offset);
  std::fill_n(packet.present.begin() + offset, payload.size(), true);
  if (!(flagsAndOffset & kMoreFragments)) packet.length = end;
  if (packet.length > packet.data.size()) return false;
  const auto last = packet.present.begin() + packet.length;
  if (std::find(packet.present.begin(), last, false) != last) return false;
  packet.data.resize(packet.length);
  whole = std::move(packet.data);
  fragments_.erase(key);
  return true;
}

void IPv4::deliver(uint8_t protocol, Address source, Address destination, Bytes payload, Bytes quote) {
  switch (static_cast<Protocol>(protocol)) {
    case Protocol::ICMP:
      return inputICMP(source, destination, payload, quote);
    case Protocol::TCP:
      return stack_.tcp.input(source, destination, payload, quote);
    case Protocol::UDP:
      return stack_.udp.input(source, destination, payload);
  }
  sendProblem(Problem::ProtocolUnreachable, quote);
}

void IPv4::output(Address source, Address destination, Protocol protocol, Bytes payload) {
  // A remote host isn't on the subnet, so the gateway asks for the destination's hardware address.
  const Address sender = classify(source) == Place::Remote ? subnet_.gateway() : source;
  const uint16_t identification = identification_++;
  const auto packetOf = [&](size_t offset, size_t size) {
    const bool isLast = offset + size == payload.size();
    PacketBuffer packet;
    packet.u8(0x45).u8(0x10).u16(static_cast<uint16_t>(kHeader + size)).u16(identification);
    packet.u16(static_cast<uint16_t>(offset / 8 | (isLast ? 0 : kMoreFragments)));
    packet.u8(64).u8(static_cast<uint8_t>(protocol)).u16(0).u32(source).u32(destination);
    packet.setU16(kChecksumAt, internetChecksum(packet));
    return packet.append(payload.subspan(offset, size));
  };
  const PacketBuffer whole = packetOf(0, payload.size());
  stack_.dump("ipv4out", whole);
  const bool canBeLong = (protocol == Protocol::TCP && (stack_.offload & LargeReceives)) ||
                         (protocol == Protocol::UDP && (stack_.offload & WholeDatagrams));
  if (whole.size() <= kLongestInFrame || canBeLong) {
    return stack_.ethernet.sendIPv4(sender, destination, whole);
  }
  constexpr size_t kLongestPart = (kLongestInFrame - kHeader) / 8 * 8;
  for (size_t offset = 0; offset < payload.size(); offset += kLongestPart) {
    const PacketBuffer part = packetOf(offset, std::min(kLongestPart, payload.size() - offset));
    stack_.dump("ipv4fragout", part);
    stack_.ethernet.sendIPv4(sender, destination, part);
  }
}

// ---- ICMP

void IPv4::inputICMP(Address source, Address destination, Bytes message, Bytes quote) {
  stack_.dump("icmpv4in", message);
  if (internetChecksum(message) != 0) return;
  Cursor cursor(message);
  const uint8_t type = cursor.u8();
  cursor.take(3);
  constexpr uint8_t kEchoReply = 0, kUnreachable = 3, kEchoRequest = 8;
  if (type == kEchoRequest) {
    const Place place = classify(destination);
    if (place == Place::Remote) return sendProblem(Problem::ProtocolUnreachable, quote);
    if (place != Place::Ours) return;
    PacketBuffer reply;
    outputICMP(destination, source, std::move(reply.u8(kEchoReply).u8(0).u16(0).append(cursor.rest())));
  } else if (type == kUnreachable) {
    // The target has refused a packet, and quotes its start.
    cursor.u32();
    const size_t options = 4 * (cursor.u8() & 0xF) - kHeader;
    cursor.take(8);
    const auto protocol = static_cast<Protocol>(cursor.u8());
    cursor.take(2);
    const Address from = cursor.u32(), to = cursor.u32();
    cursor.take(options);
    const uint16_t fromPort = cursor.u16(), toPort = cursor.u16();
    if (protocol == Protocol::TCP) stack_.tcp.abort({to, from, toPort, fromPort});
  }
}

void IPv4::sendProblem(Problem problem, Bytes quote) {
  // Never reports a problem with a message about a problem: this could go on forever.
  constexpr uint8_t kEchoRequest = 8;
  const size_t header = 4 * (quote[0] & 0xF);
  const bool isMessage = quote[kProtocolAt] == static_cast<uint8_t>(Protocol::ICMP);
  if (isMessage && (quote.size() <= header || quote[header] != kEchoRequest)) return;
  PacketBuffer message;
  message.u16(static_cast<uint16_t>(problem)).u16(0).u32(0).append(quote);
  outputICMP(subnet_.gateway(), Cursor(quote.subspan(kSourceAt)).u32(), std::move(message));
}

void IPv4::outputICMP(Address source, Address destination, PacketBuffer message) {
  message.setU16(2, internetChecksum(message));
  stack_.dump("icmpv4out", message);
  output(source, destination, Protocol::ICMP, message);
}

}  // namespace UserNetProxy
