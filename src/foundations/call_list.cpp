#include "foundations/call_list.h"

#include <ostream>

#include "foundations/text.h"

namespace kt {

namespace {

TextSpan trimmed(std::string_view text, size_t start, size_t end) {
  return {std::string(trim(text.substr(start, end - start))), start};
}

/// Reads from after a '(' on. Returns the position after its ')', or npos if there is none.
size_t parseArguments(std::string_view text, size_t start, std::vector<TextSpan>& arguments) {
  size_t depth = 0;
  start = skipBlanks(text, start);
  for (size_t at = start; at < text.size(); ++at) {
    const char letter = text[at];
    if (letter == '(') ++depth;
    if (depth == 0 && (letter == ',' || letter == ')')) {
      arguments.push_back(trimmed(text, start, at));
      if (letter == ')') return at + 1;
      start = skipBlanks(text, at + 1);
    }
    if (letter == ')') --depth;
  }
  return text.npos;
}

}  // namespace

bool parseCallList(std::string_view text, std::vector<CallItem>& calls, std::ostream& errors) {
  const auto refuse = [&](std::string_view expected, size_t position) {
    errors << expected << text << "\n" << std::string(expected.size() + position, ' ') << "^--- HERE\n";
    return false;
  };
  size_t at = skipBlanks(text, 0);
  while (at < text.size()) {
    const size_t open = text.find('(', at);
    if (open == text.npos) return refuse("Expected to find '(' : ", text.size());
    CallItem call{trimmed(text, at, open), {}};
    if (call.name.text.empty()) return refuse("Expected to find name : ", at);
    const size_t end = parseArguments(text, open + 1, call.arguments);
    if (end == text.npos) return refuse("Expected ')': ", text.size());
    calls.push_back(std::move(call));
    at = skipBlanks(text, end);
    if (at == text.size()) break;
    if (text[at] != ',') return refuse("Expected ',': ", at);
    at = skipBlanks(text, at + 1);
    if (at == text.size()) return refuse("Expected more after ',': ", at);
  }
  return true;
}

}  // namespace kt
