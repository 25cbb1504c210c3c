// For authors of components: reads lists of numbers and ranges in their settings, such as "1-10, 15, 22-23".
#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kt {

/// An item "N" or "N-M" of a list.
struct ListItem {
  uint64_t first;
  std::optional<uint64_t> second;
  bool operator==(const ListItem&) const = default;
};

/// Reads items that are separated by commas. Each is a number, or two numbers with `separator` between them.
/// Returns the position of the first character that doesn't fit, or npos; `items` gets the items before it.
size_t parseList(std::string_view text, char separator, std::vector<ListItem>& items);

/// Reads a list of ranges and sets their bits. A number above `maximum` counts as `maximum`, or is an error
/// if `isStrict`. On an error, there are no bits, and `errors` gets a text that names the setting and says
/// what is wrong.
bool parseRangeSet(std::string_view setting, std::string_view text, uint64_t maximum, bool isStrict,
                   std::vector<bool>& bits, std::ostream& errors);

/// The set bits as ranges, from the highest down: "8-7, 5, 2-0".
std::string bitRanges(const std::vector<bool>& bits);
std::string bitRanges(uint64_t mask);

}  // namespace kt
