// Ethernet addresses of controllers.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

using MacAddress = std::array<uint8_t, 6>;

/// Ends like the address of the host's first network adapter, so that boards on different hosts differ.
const MacAddress& defaultMacAddress();

/// Reads an address such as "0a:3c:51:ef:00:02", with any separator or none. Bytes that are missing in the
/// text stay unchanged. "auto" and "automatic" give a random address.
void readMacAddress(std::string_view text, MacAddress& address);

std::string toText(const MacAddress& address);
