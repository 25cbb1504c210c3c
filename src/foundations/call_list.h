// Lists of calls in configuration texts: "map(a, b(c)), tool(no_wrap)".
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace kt {

/// A piece of a text, and its position there.
struct TextSpan {
  std::string text;
  size_t position = 0;
};

struct CallItem {
  TextSpan name;
  std::vector<TextSpan> arguments;
};

/// Adds the calls of a text to `calls`; a blank text has none. Returns false at the first error; `errors`
/// then shows the text with a mark below the error.
bool parseCallList(std::string_view text, std::vector<CallItem>& calls, std::ostream& errors);

}  // namespace kt
