#include "foundations/json.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <ostream>

#include "foundations/text.h"

namespace kt {
namespace {

constexpr const char* kTypeNames[] = {"null",           "bool",   "integer", "integer",
                                      "floating point", "string", "array",   "object"};
constexpr double kTwoTo64 = 18446744073709551616.0;
constexpr double kTwoTo63 = 9223372036854775808.0;

}  // namespace

JSONValue::WrongType::WrongType(const char* actual, const char* expected)
    : SerializationException(formatText("tried to access value of type %s as %s", actual, expected)) {}

JSONValue::JSONValue(double value) {
  if (value == std::trunc(value) && value >= 0 && value < kTwoTo64) {
    content_ = static_cast<uint64_t>(value);
  } else if (value == std::trunc(value) && value >= -kTwoTo63 && value < 0) {
    content_ = static_cast<int64_t>(value);
  } else {
    content_ = value;
  }
}

const char* JSONValue::typeName() const {
  if (const bool* value = std::get_if<bool>(&content_)) return *value ? "true" : "false";
  return kTypeNames[content_.index()];
}

uint64_t JSONValue::integer(int64_t min, uint64_t max) const {
  const char* const sign = min == 0 ? "u" : "";
  const int width = min == 0 ? std::bit_width(max) : std::bit_width(max) + 1;
  if (const uint64_t* value = std::get_if<uint64_t>(&content_)) {
    if (*value <= max) return *value;
    throw Overflow(formatText("Value %lu is too large for %sint%d", *value, sign, width));
  }
  if (const int64_t* value = std::get_if<int64_t>(&content_)) {
    if (*value >= min) return *value;
    throw Underflow(formatText("Value %ld is too small for %sint%d", *value, sign, width));
  }
  throw WrongType(typeName(), "integer");
}

double JSONValue::getDouble() const {
  if (const double* value = std::get_if<double>(&content_)) return *value;
  if (isInteger()) {
    const uint64_t* value = std::get_if<uint64_t>(&content_);
    const double number =
        value ? static_cast<double>(*value) : static_cast<double>(std::get<int64_t>(content_));
    if (JSONValue(number) == *this) return number;
  }
  throw WrongType(typeName(), "floating point");
}

bool JSONValue::getBool() const {
  if (const bool* value = std::get_if<bool>(&content_)) return *value;
  throw WrongType(typeName(), "true");  // messages name the truth value, not its type
}

const std::string& JSONValue::getString() const {
  if (const auto* text = std::get_if<std::string>(&content_)) return *text;
  throw WrongType(typeName(), "string");
}

const JSONValue::Array& JSONValue::getArray() const {
  if (const auto* elements = std::get_if<Array>(&content_)) return *elements;
  throw WrongType(typeName(), "array");
}

const JSONValue::Object& JSONValue::getObject() const {
  if (const auto* members = std::get_if<Object>(&content_)) return *members;
  throw WrongType(typeName(), "object");
}

size_t JSONValue::size() const { return isArray() ? getArray().size() : getObject().size(); }

JSONValue& JSONValue::append(JSONValue element) {
  getArray().push_back(std::move(element));
  return *this;
}

const JSONValue& JSONValue::at(size_t index) const {
  const Array& elements = getArray();
  if (index < elements.size()) return elements[index];
  throw OutOfRange(
      formatText("JSON array index out of range (index %zu but array size %zu)", index, elements.size()));
}

const JSONValue& JSONValue::at(std::string_view key) const {
  const Object& members = getObject();
  if (const auto found = members.find(key); found != members.end()) return found->second;
  throw OutOfRange("JSON object has no key \"" + std::string(key) + "\"");
}

JSONValue& JSONValue::operator[](std::string_view key) { return getObject()[std::string(key)]; }

namespace {

// The bytes with a short escape, and at the same positions the letters of their escapes.
constexpr std::string_view kEscaped = "\"\\\b\f\n\r\t", kEscapes = "\"\\bfnrt";

void appendString(std::string& text, std::string_view value) {
  text += '"';
  for (const char c : value) {
    if (const size_t escape = kEscaped.find(c); escape != std::string_view::npos) {
      text.append({'\\', kEscapes[escape]});
    } else if (c >= 0x20 && c <= 0x7E) {
      text += c;
    } else {
      text += formatText("\\u%04x", static_cast<unsigned char>(c));
    }
  }
  text += '"';
}

// Writes the shortest text that reads back as the same number. Whole numbers only get here if they are too
// large for an integer, so they need an exponent.
void appendDouble(std::string& text, double value) {
  if (!std::isfinite(value)) {
    text += "null";  // JSON has no such numbers
    return;
  }
  char digits[32];
  const bool whole = value == std::trunc(value);
  const auto format = whole ? std::chars_format::scientific : std::chars_format::general;
  text.append(digits, std::to_chars(digits, std::end(digits), value, format).ptr);
}

void appendLine(std::string& text, unsigned depth) { text.append("\n").append(4 * depth, ' '); }

}  // namespace

std::ostream& JSONStreamWriter::write(std::ostream& out, const JSONValue& value) const {
  std::string text;
  append(text, value, 0);
  return out << text << std::flush;
}

void JSONStreamWriter::append(std::string& text, const JSONValue& value, unsigned depth) const {
  switch (value.type()) {
    case JSONValue::Type::Null:
    case JSONValue::Type::Bool:
      text += value.typeName();
      return;
    case JSONValue::Type::UnsignedInteger:
      text += formatText(hexIntegers_ ? "0x%lx" : "%lu", value.get<uint64_t>());
      return;
    case JSONValue::Type::NegativeInteger:
      text += std::to_string(value.get<int64_t>());
      return;
    case JSONValue::Type::FloatingPoint:
      appendDouble(text, value.getDouble());
      return;
    case JSONValue::Type::String:
      appendString(text, value.getString());
      return;
    case JSONValue::Type::Object:
      appendObject(text, value.getObject(), depth);
      return;
    case JSONValue::Type::Array:
      break;
  }
  text += '[';
  const char* separator = "";
  for (const JSONValue& element : value.getArray()) {
    text += separator;
    append(text, element, depth);
    separator = pretty_ ? ", " : ",";
  }
  text += ']';
}

void JSONStreamWriter::appendObject(std::string& text, const JSONValue::Object& members,
                                    unsigned depth) const {
  const char* separator = "";
  const auto appendMember = [&](const auto& member) {
    text += separator;
    separator = ",";
    if (pretty_) appendLine(text, depth + 1);
    appendString(text, member.first);
    text += pretty_ ? " : " : ":";
    append(text, member.second, depth + 1);
  };
  text += '{';
  for (const std::string_view key : first_) {
    if (const auto found = members.find(key); found != members.end()) appendMember(*found);
  }
  for (const auto& member : members) {
    if (std::ranges::find(first_, member.first) == first_.end()) appendMember(member);
  }
  if (pretty_) appendLine(text, depth);
  text += '}';
}

bool JSONReader::parse(JSONValue& value, bool allowTrailing) {
  skipWhitespace();
  bool good = readValue(value, 0);
  if (good && !allowTrailing) {
    skipWhitespace();
    good = place_ == text_.size() || fail("Non-whitespace characters found after object");
  }
  if (!good) value = JSONValue();
  return good;
}

bool JSONReader::fail(std::string_view message) {
  const std::string_view before = text_.substr(0, place_);
  const size_t lineStart = before.rfind('\n') + 1;  // 0 if there is none
  errorText_ =
      formatText("Error: %.*s\nat line %zu column %zu\n", static_cast<int>(message.size()), message.data(),
                 static_cast<size_t>(std::ranges::count(before, '\n')), place_ - lineStart);
  return false;
}

bool JSONReader::take(char wanted) {
  if (peek() != wanted) return false;
  ++place_;
  return true;
}

bool JSONReader::takeWord(std::string_view word) {
  for (const char c : word) {
    if (!take(c)) return fail("Invalid value");
  }
  return true;
}

size_t JSONReader::takeDigits() {
  const size_t start = place_;
  while (peek() >= '0' && peek() <= '9') ++place_;
  return place_ - start;
}

void JSONReader::skipWhitespace() {
  place_ = std::min(text_.find_first_not_of(" \t\n\r", place_), text_.size());
}

bool JSONReader::readValue(JSONValue& value, unsigned depth) {
  if (depth > kMaxDepth) return fail("Value is nested too deeply");
  switch (peek()) {
    case 'n':
      value = JSONValue();
      return takeWord("null");
    case 't':
      value = true;
      return takeWord("true");
    case 'f':
      value = false;
      return takeWord("false");
    case '"':
      return readString(value.emplace<std::string>());
    case '{':
      return readObject(value.emplace<JSONValue::Object>(), depth);
    case '[':
      return readArray(value.emplace<JSONValue::Array>(), depth);
    default:
      return readNumber(value);
  }
}

bool JSONReader::readObject(JSONValue::Object& members, unsigned depth) {
  take('{');
  skipWhitespace();
  if (take('}')) return true;
  for (;;) {
    std::string key;
    if (!readString(key)) return false;
    skipWhitespace();
    if (!take(':')) return fail("Invalid pair");
    skipWhitespace();
    JSONValue value;
    if (!readValue(value, depth + 1)) return false;
    members.insert_or_assign(std::move(key), std::move(value));
    skipWhitespace();
    if (take('}')) return true;
    if (!take(',')) return fail("Invalid object, expecting ',' or '}'");
    skipWhitespace();
    if (peek() != '"') return fail("Invalid object, expecting another member after ','");
  }
}

bool JSONReader::readArray(JSONValue::Array& elements, unsigned depth) {
  take('[');
  skipWhitespace();
  if (take(']')) return true;
  for (;;) {
    if (!readValue(elements.emplace_back(), depth + 1)) return false;
    skipWhitespace();
    if (take(']')) return true;
    if (!take(',')) return fail("Invalid array, expecting ',' or ']'");
    skipWhitespace();
  }
}

bool JSONReader::readNumber(JSONValue& value) {
  const size_t start = place_;
  const bool negative = take('-');
  if (take('0')) {
    if (take('x') || take('X')) {
      if (negative) return fail("Negative hexadecimal number");
      uint64_t number = 0;
      const char* const digits = text_.data() + place_;
      const auto [end, error] = std::from_chars(digits, text_.data() + text_.size(), number, 16);
      if (error == std::errc::result_out_of_range) return fail("Number has more than 64 bits");
      if (end == digits) return fail("Invalid hex number");
      place_ += end - digits;
      value = number;
      return true;
    }
    if (peek() >= '0' && peek() <= '9') return fail("Invalid non-zero number with leading zero");
  } else if (!takeDigits()) {
    return fail("Number has no integral part");
  }
  bool integral = true;
  if (take('.')) {
    integral = false;
    if (!takeDigits()) return fail("Number has a decimal point but no fractional digits");
  }
  if (take('e') || take('E')) {
    integral = false;
    if (!take('+')) take('-');
    if (!takeDigits()) return fail("Number has exponent with no digits");
  }

  const char* const first = text_.data() + start;
  const char* const last = text_.data() + place_;
  const auto convert = [&](auto number) {
    if (std::from_chars(first, last, number).ec != std::errc()) return fail("Number is out of range");
    value = number;
    return true;
  };
  return integral ? negative ? convert(int64_t()) : convert(uint64_t()) : convert(double());
}

bool JSONReader::readString(std::string& text) {
  if (!take('"')) return fail("Invalid string");
  while (!take('"')) {
    if (take('\\')) {
      if (!readEscape(text)) return false;
    } else if (peek() >= 0x20 && peek() <= 0x7E) {
      text += text_[place_++];
    } else {
      return fail("Invalid string");
    }
  }
  return true;
}

bool JSONReader::readEscape(std::string& text) {
  if (take('u')) {
    constexpr std::string_view kRule = "\\u must be followed by 4 hex digits in the range 0000-00FF";
    const std::string_view digits = text_.substr(place_, 4);
    unsigned value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
    if (digits.size() < 4 || end != digits.data() + 4) return fail(kRule);
    if (value > 0xFF) return fail(std::string(kRule) + ". Value out of range");
    place_ += 4;
    text += static_cast<char>(value);
    return true;
  }
  if (take('/')) {
    text += '/';
    return true;
  }
  const size_t escape = place_ < text_.size() ? kEscapes.find(text_[place_]) : std::string_view::npos;
  if (escape == std::string_view::npos) return fail("Invalid string");
  ++place_;
  text += kEscaped[escape];
  return true;
}

}  // namespace kt
