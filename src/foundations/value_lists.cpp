#include "foundations/value_lists.h"

#include <algorithm>
#include <charconv>
#include <ostream>

#include "foundations/text.h"

namespace kt {

namespace {

/// Walks through a text from number to number.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : text_(text) { skipBlanks(); }

  size_t place() const { return at_; }
  bool isAtEnd() const { return at_ == text_.size(); }
  bool isLast() const { return at_ + 1 == text_.size(); }
  bool isAt(char character) const { return !isAtEnd() && text_[at_] == character; }
  void skip() {
    ++at_;
    skipBlanks();
  }
  /// Reads a number in C notation. If there is none, returns nothing and keeps the position.
  std::optional<uint64_t> number() {
    const std::string_view rest = text_.substr(at_);
    const bool isHex = rest.size() > 2 && rest[0] == '0' && (rest[1] | 0x20) == 'x';
    const int base = isHex ? 16 : rest.starts_with('0') ? 8 : 10;
    const char* const first = rest.data() + (isHex ? 2 : 0);
    uint64_t value = 0;
    const auto [end, error] = std::from_chars(first, rest.data() + rest.size(), value, base);
    if (error != std::errc()) return {};
    at_ += end - rest.data();
    skipBlanks();
    return value;
  }

 private:
  void skipBlanks() { at_ = kt::skipBlanks(text_, at_); }

  const std::string_view text_;
  size_t at_ = 0;
};

}  // namespace

size_t parseList(std::string_view text, char separator, std::vector<ListItem>& items) {
  Scanner scanner(text);
  while (!scanner.isAtEnd()) {
    const auto first = scanner.number();
    if (!first) return scanner.place();
    ListItem& item = items.emplace_back(ListItem{*first, {}});
    if (scanner.isAt(separator)) {
      const size_t place = scanner.place();
      scanner.skip();
      item.second = scanner.number();
      if (!item.second) return place;
    }
    if (scanner.isAtEnd()) break;
    if (!scanner.isAt(',') || scanner.isLast()) return scanner.place();
    scanner.skip();
  }
  return text.npos;
}

bool parseRangeSet(std::string_view setting, std::string_view text, uint64_t maximum, bool isStrict,
                   std::vector<bool>& bits, std::ostream& errors) {
  bits.clear();
  std::vector<ListItem> items;
  if (const size_t place = parseList(text, '-', items); place != text.npos) {
    errors << "Failed to parse " << setting << ":-\n     " << text << "\n     " << std::string(place, ' ')
           << "^\nExpecting a list of numbers like:-\n     1-10, 15, 22-23\n";
    return false;
  }
  bool isGood = true;
  for (const auto& [low, second] : items) {
    const uint64_t high = second.value_or(low);
    const auto complain = [&, low = low](const std::string& fault) {
      errors << "Failed to parse " << setting << ":-\n     " << text << "\nThe range " << low;
      if (high != low) errors << "-" << high;
      errors << fault << "\n";
      isGood = false;
    };
    if (high < low) {
      complain(" is not an ascending range.");
    } else if (high > maximum && isStrict) {
      complain(" specifies a maximum greater than " + std::to_string(maximum) + ".");
    } else if (isGood) {
      const uint64_t last = std::min(high, maximum);
      if (bits.size() <= last) bits.resize(last + 1);
      std::fill(bits.begin() + static_cast<ptrdiff_t>(std::min(low, last)),
                bits.begin() + static_cast<ptrdiff_t>(last + 1), true);
    }
  }
  if (!isGood) bits.clear();
  return isGood;
}

std::string bitRanges(const std::vector<bool>& bits) {
  std::vector<std::string> ranges;
  for (size_t end = bits.size(); end > 0; --end) {
    if (!bits[end - 1]) continue;
    const size_t high = end - 1;
    while (end > 1 && bits[end - 2]) --end;
    ranges.push_back(std::to_string(high) + (end - 1 < high ? "-" + std::to_string(end - 1) : ""));
  }
  return join(ranges, ", ");
}

std::string bitRanges(uint64_t mask) {
  std::vector<bool> bits(64);
  for (size_t bit = 0; bit < bits.size(); ++bit) bits[bit] = mask >> bit & 1;
  return bitRanges(bits);
}

}  // namespace kt
