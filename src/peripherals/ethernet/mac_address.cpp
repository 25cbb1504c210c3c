#include "peripherals/ethernet/mac_address.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/socket.h>

#include <charconv>
#include <memory>
#include <random>

#include "foundations/text.h"

namespace {

MacAddress findDefault() {
  MacAddress address{0x0A, 0x3C, 0x51, 0xEF, 0x00, 0x02};
  ifaddrs* first = nullptr;
  if (getifaddrs(&first)) return address;
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> all(first, freeifaddrs);
  for (const ifaddrs* adapter = first; adapter; adapter = adapter->ifa_next) {
    if (!adapter->ifa_addr || adapter->ifa_addr->sa_family != AF_PACKET) continue;
    const auto& link = reinterpret_cast<const sockaddr_ll&>(*adapter->ifa_addr);
    if ((adapter->ifa_flags & IFF_LOOPBACK) || link.sll_halen != address.size()) continue;
    address[4] = link.sll_addr[4];
    address[5] = link.sll_addr[5];
    break;
  }
  return address;
}

}  // namespace

const MacAddress& defaultMacAddress() {
  static const MacAddress address = findDefault();
  return address;
}

void readMacAddress(std::string_view text, MacAddress& address) {
  if (text == "auto" || text == "automatic") {
    std::random_device random;
    for (uint8_t& byte : address) byte = static_cast<uint8_t>(random());
    address[0] = (address[0] & ~1) | 2;  // neither a group address nor one assigned by a manufacturer
    return;
  }
  for (uint8_t& byte : address) {
    if (text.empty()) return;
    const char* const start = text.data();
    byte = 0;
    const char* const end = std::from_chars(start, start + std::min<size_t>(2, text.size()), byte, 16).ptr;
    text.remove_prefix(end - start);
    if (!text.empty() && !std::isxdigit(static_cast<unsigned char>(text.front()))) text.remove_prefix(1);
  }
}

std::string toText(const MacAddress& address) {
  return kt::formatText("%02x:%02x:%02x:%02x:%02x:%02x", address[0], address[1], address[2], address[3],
                        address[4], address[5]);
}
