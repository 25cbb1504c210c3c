// The Ethernet addresses that a controller can have.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

using MacAddress = std::array<uint8_t, 6>;

/// Ends like the address of the host's first network adapter, so that the boards of two hosts differ.
const MacAddress& defaultMacAddress();

/// "0a:3c:51:ef:00:02", with any separator or none. Bytes that the text doesn't have stay as they are.
/// "auto" and "automatic" draw a random address.
void readMacAddress(std::string_view text, MacAddress& address);

std::string toText(const MacAddress& address);
