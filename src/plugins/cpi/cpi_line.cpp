#include "plugins/cpi/cpi_line.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <iostream>
#include <stdexcept>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace CPIPerClass {
namespace {

/// The end of the token at the start of a text, or npos if its closing quote is missing.
size_t endOfToken(std::string_view text) {
  if (!text.starts_with('"')) return std::min(text.find_first_of("\t ="), text.size());
  const size_t quote = text.find('"', 1);
  return quote == text.npos ? text.npos : quote + 1;
}

/// Reads a number in C notation, limited to 32 bits, and ignores what follows it. Returns nothing for words,
/// which would count as 0, and for numbers with `_` or `'`, of which only the beginning would count.
std::optional<uint32_t> parseBits(std::string_view text) {
  if (text.find_first_of("_'") != text.npos) return {};
  uint64_t number = kt::leadingNumber(text);
  if (!text.starts_with('-')) number = std::min<uint64_t>(number, 0xFFFFFFFF);
  if (static_cast<uint32_t>(number)) return static_cast<uint32_t>(number);
  if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
  if (text.starts_with("0x"))
    text.remove_prefix(2);
  else if (!text.starts_with('0'))
    return {};
  return text.find_first_not_of('0') == text.npos ? std::optional(0u) : std::nullopt;
}

}  // namespace

std::string Place::errorText(const std::string& message) const {
  return "ERROR [" + file + ", Line:" + std::to_string(number) + "] " + message;
}

std::string Place::errorText(std::string_view line, const std::string& message) const {
  return errorText("\"" + std::string(line) + "\" " + message);
}

void Line::fail(const std::string& message) const { throw std::runtime_error(place_.errorText(message)); }
void Line::failWithText(const std::string& message) const {
  throw std::runtime_error(place_.errorText(line_, message));
}

void Line::skipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(kBlanks), rest_.size())); }

void Line::requireLetters(std::string_view name, const char* fault) const {
  if (!std::ranges::all_of(name, [](unsigned char c) { return std::isalnum(c) || c == '-' || c == '_'; }))
    fail(fault);
}

std::string Line::takeName(const char* missing, const char* wrongLetters) {
  skipBlanks();
  const std::string name(rest_.substr(0, rest_.find_first_of(kBlanks)));
  if (wrongLetters) requireLetters(name, wrongLetters);
  if (name.empty()) fail(missing);
  rest_.remove_prefix(name.size());
  return name;
}

void Line::takeAttributes(const Usage& usage) {
  const bool good = parseAttributes();
  if (!good || attributes_.size() < usage.fewest || attributes_.size() > usage.most)
    failWithText(usage.wrongNumber);
  unknownAttribute_ = usage.unknownAttribute;
}

/// Prints a message and returns false if the line can't be split into attributes.
bool Line::parseAttributes() {
  const auto complain = [&](const char* message) {
    std::cerr << place_.errorText(message) << std::endl;
    return false;
  };
  for (skipBlanks(); !rest_.empty(); skipBlanks()) {
    if (rest_.starts_with('=')) return complain("Syntax Error: '=' missing Left Hand Side");
    size_t end = endOfToken(rest_);
    if (end == rest_.npos) return complain("Contains un-matched '\"'");
    Attribute& attribute = attributes_.emplace_back(Attribute{rest_.substr(0, end), {}});
    rest_.remove_prefix(end);
    skipBlanks();
    if (rest_.empty()) break;
    if (!rest_.starts_with('=')) return complain("Syntax Error: Unexpected token");
    rest_.remove_prefix(1);
    skipBlanks();
    const std::string_view start = rest_;
    bool continues = true;
    while (continues && !rest_.empty()) {
      end = endOfToken(rest_);
      if (end == rest_.npos) return complain("Contians un-matched '\"'");
      const bool endsWithComma = rest_.substr(0, end).ends_with(',');
      rest_.remove_prefix(end);
      attribute.value = start.substr(0, start.size() - rest_.size());
      skipBlanks();
      // A comma before or after the blanks continues a list.
      continues = endsWithComma || rest_.starts_with(',');
    }
  }
  return true;
}

const Line::Attribute* Line::find(std::string_view name, size_t index) const {
  for (const Attribute& attribute : attributes_) {
    if (attribute.name == name && !attribute.value.empty() && !index--) return &attribute;
  }
  return nullptr;
}

void Line::finish() const {
  if (!std::ranges::all_of(attributes_, &Attribute::isRead)) failWithText(unknownAttribute_);
}

std::optional<std::string> Line::textIfGiven(const char* attribute) const {
  const Attribute* const found = find(attribute);
  if (!found) return {};
  found->isRead = true;
  return std::string(found->value.substr(0, endOfToken(found->value)));
}

std::optional<uint32_t> Line::numberIfGiven(const char* attribute, size_t index) const {
  const Attribute* const found = find(attribute, index);
  const auto number = found ? parseBits(found->value) : std::nullopt;
  if (number) found->isRead = true;
  return number;
}

std::vector<std::string> Line::listIfGiven(const char* attribute) const {
  const Attribute* const found = find(attribute);
  if (!found) return {};
  std::vector<std::string> items;
  for (const std::string_view item : kt::split(found->value, ',')) items.emplace_back(kt::trim(item));
  found->isRead = std::ranges::find(items, "") == items.end();
  if (found->isRead) return items;
  std::cerr << "ERROR [" << place_.file << "] Ill Formed Comma-separated list" << std::endl;
  return {};
}

std::string Line::text(const char* attribute) const {
  if (auto text = textIfGiven(attribute)) return *text;
  fail(std::string("Missing ") + attribute + " attribute");
}

uint32_t Line::number(const char* attribute) const {
  if (const auto number = numberIfGiven(attribute)) return *number;
  fail(std::string("Missing ") + attribute + " attribute");
}

std::vector<std::string> Line::list(const char* attribute) const {
  if (auto items = listIfGiven(attribute); !items.empty()) return items;
  fail(std::string("Missing ") + attribute + " attribute");
}

double Line::cycles(const char* attribute) const {
  const std::string value = text(attribute);
  char* rest = nullptr;
  const double cycles = kt::parseReal(value.c_str(), &rest);
  const bool isCutOff = std::strpbrk(rest, "0123456789");  // 1,5 would count as 1, and 2-4 as 2
  if (std::isfinite(cycles) && cycles > 0 && !isCutOff) return cycles;
  failWithText(std::string(attribute) + " needs to be a positive non-zero number");
}

}  // namespace CPIPerClass
