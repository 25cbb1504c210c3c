#include "foundations/glob.h"

#include <bitset>
#include <cstdint>
#include <stdexcept>

namespace kt {
namespace {

// Removes the rest of a set, after its '[', from the pattern. Returns whether the set matches.
bool matchSet(std::string_view& pattern, char wanted) {
  std::bitset<256> set;
  const bool negated = pattern.starts_with('!');
  const size_t first = negated;  // at this position, ']' and '-' are members
  bool range = false;
  for (size_t i = first; i < pattern.size(); ++i) {
    const uint8_t c = pattern[i];
    if (c == ']' && i > first) {
      if (range) set.set('-');
      pattern.remove_prefix(i + 1);
      return set.test(static_cast<uint8_t>(wanted)) != negated;
    }
    if (c == '-' && i > first) {
      range = true;
    } else if (range) {
      for (unsigned member = static_cast<uint8_t>(pattern[i - 2]); member <= c; ++member) set.set(member);
      range = false;
    } else {
      set.set(c);
    }
  }
  throw std::runtime_error("In GlobStyleMatch(): Runaway ']' in pattern");
}

// Removes one element, not a star, from the pattern and one byte from the text. Returns whether they match.
bool matchOne(std::string_view& pattern, std::string_view& text) {
  const char element = pattern.front();
  pattern.remove_prefix(1);
  if (element == '\\' && pattern.empty()) {
    throw std::runtime_error("In GlobStyleMatch(): '' must not be last char in pattern.");
  }
  if (text.empty()) return false;
  const char c = text.front();
  text.remove_prefix(1);
  if (element == '?') return true;
  if (element == '[') return matchSet(pattern, c);
  if (element != '\\') return element == c;
  const char literal = pattern.front();
  pattern.remove_prefix(1);
  return literal == c;
}

}  // namespace

bool GlobStyleMatch(std::string_view pattern, std::string_view text) {
  // Only the last star needs another try: everything before it has matched, and a longer run for an earlier
  // star would only leave less text for the rest.
  bool starred = false;
  std::string_view afterStar, starText;
  for (;;) {
    if (pattern.starts_with('*')) {
      pattern.remove_prefix(1);
      starred = true;
      afterStar = pattern;
      starText = text;
    } else if (pattern.empty() ? text.empty() : matchOne(pattern, text)) {
      if (pattern.empty() && text.empty()) return true;
    } else {
      if (!starred || starText.empty()) return false;
      starText.remove_prefix(1);
      pattern = afterStar;
      text = starText;
    }
  }
}

}  // namespace kt
