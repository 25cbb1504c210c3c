// For authors of components: lists of numbers and ranges in their settings, as "1-10, 15, 22-23", and bits.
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

/// Reads items that are separated by commas; each may have a second number behind `separator`. Without one,
/// items are single numbers. The answer is the place of the first character that doesn't fit, or npos;
/// `items` holds what comes before it.
size_t parseList(std::string_view text, char separator, std::vector<ListItem>& items);

/// Reads a list of ranges as the set of their bits, of which `maximum` is the last. A greater number stands
/// for the last, or is an error when `isStrict`. An error leaves no bits; `errors` then gets a text that
/// names the setting, and shows the place.
bool parseRangeSet(std::string_view setting, std::string_view text, uint64_t maximum, bool isStrict,
                   std::vector<bool>& bits, std::ostream& errors);

/// The set bits as ranges, from the highest down: "8-7, 5, 2-0".
std::string bitRanges(const std::vector<bool>& bits);
std::string bitRanges(uint64_t mask);

}  // namespace kt
