// Lists of calls in configuration texts: "map(a, b(c)), tool(no_wrap)".
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace kt {

/// A piece of a text, and where it stands in it.
struct TextSpan {
  std::string text;
  size_t position = 0;
};

struct CallItem {
  TextSpan name;
  std::vector<TextSpan> arguments;
};

/// Adds the calls of a text to `calls`; a blank text has none. False at the first fault, which `errors` shows
/// with a mark below its place.
bool parseCallList(std::string_view text, std::vector<CallItem>& calls, std::ostream& errors);

}  // namespace kt
