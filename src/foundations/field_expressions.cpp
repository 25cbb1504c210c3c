#include "foundations/field_expressions.h"

#include <algorithm>
#include <ostream>
#include <stdexcept>

#include "foundations/text.h"

namespace kt {

namespace {

struct SyntaxError {
  const char* message;
  size_t place;
};

class FieldParser {
 public:
  explicit FieldParser(std::string_view text) : text_(text) {}

  FieldAssignment assignment() {
    FieldAssignment result{.left = spec(), .right = {}};
    if (isAtEnd()) throw SyntaxError{"Expected '=' but found end of string!", at_};
    if (text_[at_] != '=') throw SyntaxError{"Expected '='", at_};
    ++at_;
    result.right = spec();
    return result;
  }
  /// Whether another item follows.
  bool skipComma() {
    if (isAtEnd()) return false;
    if (text_[at_] != ',') throw SyntaxError{"Expected ','", at_};
    ++at_;
    return true;
  }

 private:
  FieldSpec spec() {
    skipBlanks();
    FieldSpec result;
    const size_t start = at_;
    at_ = std::min(text_.find_first_of(" \t\n[]=,", at_), text_.size());
    result.field = text_.substr(start, at_ - start);
    if (result.field.empty()) throw SyntaxError{"Expected a field name", start};
    skipBlanks();
    if (isAtEnd() || text_[at_] != '[') return result;
    result.msb = part("Field's MSB expression should be non-zero in length");
    if (text_[at_] == ':') result.lsb = part("Field's LSB expression should be non-zero in length");
    ++at_;
    skipBlanks();
    return result;
  }
  /// Reads from after a '[' or ':' to the next ':' or ']' at the same level.
  std::string part(const char* complaint) {
    ++at_;
    skipBlanks();
    const size_t start = at_;
    for (int depth = 0; !isAtEnd(); ++at_) {
      const char character = text_[at_];
      if (depth == 0 && (character == ':' || character == ']')) {
        const std::string_view found = trim(text_.substr(start, at_ - start));
        if (found.empty()) throw SyntaxError{complaint, start};
        return std::string(found);
      }
      depth += (character == '[') - (character == ']');
    }
    throw SyntaxError{"Expected ']'", at_};
  }
  void skipBlanks() { at_ = kt::skipBlanks(text_, at_); }
  bool isAtEnd() const { return at_ == text_.size(); }

  const std::string_view text_;
  size_t at_ = 0;
};

template <class T>
void print(std::ostream& out, const std::vector<T>& items) {
  for (size_t i = 0; i < items.size(); ++i) out << (i ? ", " : "") << items[i];
}

/// Reads calls up to the end of the text, or to the ')' that closes the list.
std::vector<CallNode> parseCalls(std::string_view text, size_t& at, int depth) {
  std::vector<CallNode> calls;
  for (;;) {
    const size_t end = std::min(text.find_first_of(",()", at), text.size());
    const std::string_view name = trim(text.substr(at, end - at));
    const bool isAfterCall = !calls.empty() && at > 0 && text[at - 1] == ')';
    if (isAfterCall && !name.empty())
      throw std::runtime_error("Expected ',' before '" + std::string(name) + "'");
    if (!isAfterCall && !(name.empty() && calls.empty())) calls.push_back({std::string(name), {}});
    at = end;
    if (at == text.size()) {
      if (depth > 0) throw std::runtime_error("Expected ')' at the end of '" + std::string(text) + "'");
      return calls;
    }
    const char separator = text[at++];
    if (separator == '(') {
      if (name.empty()) throw std::runtime_error("Expected a name before '(' in '" + std::string(text) + "'");
      calls.back().arguments = parseCalls(text, at, depth + 1);
    } else if (separator == ')') {
      if (depth == 0) throw std::runtime_error("Unexpected ')' in '" + std::string(text) + "'");
      return calls;
    }
  }
}

}  // namespace

bool parseFieldAssignments(std::string_view text, std::vector<FieldAssignment>& assignments,
                           std::ostream& errors) {
  FieldParser parser(text);
  try {
    do assignments.push_back(parser.assignment());
    while (parser.skipComma());
    return true;
  } catch (const SyntaxError& error) {
    errors << error.message << ":-\n    " << text << "\n    " << std::string(error.place, ' ')
           << "^-- HERE\n";
    return false;
  }
}

std::ostream& operator<<(std::ostream& out, const FieldSpec& spec) {
  out << spec.field;
  if (!spec.msb.empty()) out << "[" << spec.msb << (spec.lsb.empty() ? "" : ":") << spec.lsb << "]";
  return out;
}

std::ostream& operator<<(std::ostream& out, const FieldAssignment& assignment) {
  return out << assignment.left << "=" << assignment.right;
}

std::vector<CallNode> parseCallTree(std::string_view text) {
  size_t at = 0;
  return parseCalls(text, at, 0);
}

std::ostream& operator<<(std::ostream& out, const CallNode& node) {
  out << node.name;
  if (node.arguments.empty()) return out;
  out << "(";
  print(out, node.arguments);
  return out << ")";
}

}  // namespace kt
