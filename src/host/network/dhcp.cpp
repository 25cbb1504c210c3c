#include "host/network/dhcp.h"

#include <algorithm>

#include "foundations/text.h"
#include "host/network/stack.h"

namespace UserNetProxy {

namespace {

constexpr uint8_t kReply = 2;
constexpr uint16_t kEthernet = 0x0106;           // the type of hardware addresses, and their length
constexpr size_t kUnusedFields = 10 + 64 + 128;  // the rest of the hardware address; two names
constexpr uint32_t kMagic = 0x63825363;
constexpr uint32_t kLeaseSeconds = 86'400;
constexpr Address kEveryone = ~Address{0};
constexpr MacAddress kNobody{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
constexpr uint8_t kLongestOption = 255;

enum Option : uint8_t {
  Padding = 0,
  SubnetMask = 1,
  Router = 3,
  NameServers = 6,
  Broadcast = 28,
  RequestedAddress = 50,
  LeaseTime = 51,
  MessageType = 53,
  ServerIdentifier = 54,
  RequestedOptions = 55,
  SearchList = 119,
  End = 255
};

}  // namespace

void DHCPv4::input(Bytes message) {
  stack_.dump("dhcpv4in", message);
  Cursor cursor(message);
  cursor.u8();  // request or reply
  const bool isEthernet = cursor.u16() == kEthernet;
  cursor.u8();  // hops
  Client client{.transaction = cursor.u32()};
  cursor.u32();  // seconds and flags
  const Address current = cursor.u32();
  cursor.take(8);  // addresses that only a server fills in
  client.relay = cursor.u32();
  std::ranges::copy(cursor.take(client.mac.size()), client.mac.begin());
  cursor.take(kUnusedFields);
  if (cursor.u32() != kMagic || !isEthernet) return;

  const Address gateway = stack_.ipv4.subnet().gateway();
  Address wanted = current;
  uint8_t type = 0;
  while (!cursor.rest().empty()) {
    const uint8_t code = cursor.u8();
    if (code == End) break;
    if (code == Padding) continue;
    const uint8_t length = cursor.u8();
    Cursor option(cursor.take(std::min<size_t>(length, cursor.rest().size())));
    if (code == RequestedAddress) wanted = option.u32();
    if (code == MessageType) type = option.u8();
    if (code == ServerIdentifier && option.u32() != gateway) return;  // the message is for another server
    if (code == RequestedOptions) client.requested.assign(option.rest().begin(), option.rest().end());
  }

  std::erase_if(leases_, [now = stack_.now()](const auto& lease) { return lease.second.expiry < now; });
  switch (type) {
    case Discover:
      if (const auto address = addressFor(client.mac)) answer(Offer, client, kEveryone, *address);
      return;
    case Request:
      return lease(wanted, client.mac) ? answer(Acknowledge, client, kEveryone, wanted)
                                       : answer(Refuse, client, kEveryone, 0);
    case Decline:  // somebody else has that address
      if (const auto found = leases_.find(wanted); found != leases_.end()) found->second.client = kNobody;
      return;
    case Release:
      leases_.erase(wanted);
      return;
    case Inform:
      return answer(Acknowledge, client, current, 0);
  }
}

std::optional<Address> DHCPv4::addressFor(const MacAddress& client) const {
  for (const auto& [address, lease] : leases_) {
    if (lease.client == client) return address;
  }
  const Subnet& subnet = stack_.ipv4.subnet();
  for (uint32_t i = 0; i < subnet.poolSize(); ++i) {
    if (!leases_.contains(subnet.firstTarget() + i)) return subnet.firstTarget() + i;
  }
  return {};
}

bool DHCPv4::lease(Address address, const MacAddress& client) {
  const Subnet& subnet = stack_.ipv4.subnet();
  if (address - subnet.firstTarget() >= subnet.poolSize()) return false;
  Lease& lease = leases_.try_emplace(address, Lease{client, 0}).first->second;
  if (lease.client != client) return false;
  lease.expiry = stack_.now() + uint64_t{1000} * kLeaseSeconds;
  return true;
}

void DHCPv4::answer(Type type, const Client& client, Address destination, Address yours) {
  const IPv4& ipv4 = stack_.ipv4;
  const Address gateway = ipv4.subnet().gateway();
  PacketBuffer message;
  message.u8(kReply).u16(kEthernet).u8(0).u32(client.transaction).u32(0);
  message.u32(destination == kEveryone ? 0 : destination).u32(yours).u32(gateway).u32(client.relay);
  message.append(client.mac).zeros(kUnusedFields).u32(kMagic);

  const auto add = [&message](Option code, Bytes data) {
    if (data.empty()) return;  // clients may refuse a message with an empty option
    message.u8(code).u8(static_cast<uint8_t>(data.size())).append(data);
  };
  const auto addNumber = [&](Option code, uint32_t value) { add(code, PacketBuffer().u32(value)); };
  message.u8(MessageType).u8(1).u8(type);
  addNumber(ServerIdentifier, gateway);
  if (type != Refuse) {
    if (yours) addNumber(LeaseTime, kLeaseSeconds);
    const auto isRequested = [&client](Option code) {
      return std::ranges::find(client.requested, code) != client.requested.end();
    };
    if (isRequested(SubnetMask)) addNumber(SubnetMask, ipv4.subnet().mask());
    if (isRequested(Router)) addNumber(Router, gateway);
    if (isRequested(NameServers)) {
      PacketBuffer servers;
      for (const Address server : ipv4.nameServerAliases()) {
        if (servers.size() + 4 <= kLongestOption) servers.u32(server);
      }
      add(NameServers, servers);
    }
    if (isRequested(Broadcast)) addNumber(Broadcast, ipv4.subnet().broadcast());
    if (isRequested(SearchList)) add(SearchList, encodeDomains(searchList_));
  }
  message.u8(End);
  stack_.dump("dhcpv4out", message);
  stack_.udp.output(gateway, kServerPort, destination, kClientPort, message);
}

std::vector<uint8_t> encodeDomains(const std::vector<std::string>& domains) {
  std::vector<uint8_t> encoded;
  std::map<std::string, size_t> written;  // the position of each ending
  for (const std::string& domain : domains) {
    std::vector<std::string_view> labels = kt::split(domain, '.');
    std::erase(labels, "");
    if (labels.empty() || std::ranges::any_of(labels, [](auto label) { return label.size() > 63; })) continue;
    std::vector<uint8_t> name;
    auto ends = written;
    while (!labels.empty()) {
      const auto [end, isNew] = ends.try_emplace(kt::join(labels, "."), encoded.size() + name.size());
      if (!isNew) {  // refers to the place where this ending was written
        name.push_back(static_cast<uint8_t>(0xC0 | end->second >> 8));
        name.push_back(static_cast<uint8_t>(end->second));
        break;
      }
      name.push_back(static_cast<uint8_t>(labels.front().size()));
      name.insert(name.end(), labels.front().begin(), labels.front().end());
      labels.erase(labels.begin());
    }
    if (labels.empty()) name.push_back(0);
    if (encoded.size() + name.size() > kLongestOption) break;
    encoded.insert(encoded.end(), name.begin(), name.end());
    written = std::move(ends);
  }
  return encoded;
}

}  // namespace UserNetProxy
