#include "framework/params.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace kt {
namespace {

constexpr int64_t kLargest32 = std::numeric_limits<uint32_t>::max();

int64_t signedNumber(const std::string& text) {
  return equalsIgnoreCase(text, "true") ? 1 : std::strtoll(text.c_str(), nullptr, 0);
}

uint64_t unsignedNumber(const std::string& text) {
  return equalsIgnoreCase(text, "true") ? 1 : std::strtoull(text.c_str(), nullptr, 0);
}

}  // namespace

const std::string* Params::Entry::find() const {
  const auto found = params_->entries_.find(key_);
  return found == params_->entries_.end() ? nullptr : &found->second;
}

const std::string& Params::Entry::text() const {
  static const std::string none;
  const std::string* text = find();
  return text ? *text : none;
}

bool Params::Entry::getText(std::string& out) const {
  const std::string* text = find();
  if (text) out = *text;
  return text;
}

bool Params::Entry::getUInt(uint32_t& out) const {
  const std::string* text = find();
  if (!text) return false;
  const int64_t value = signedNumber(*text);
  out = value > kLargest32 || value < -kLargest32 ? kLargest32 : value;  // "-1" has all bits set
  return true;
}

bool Params::Entry::getUInt32(uint32_t& out) const {
  const std::string* text = find();
  if (text) out = static_cast<uint32_t>(unsignedNumber(*text));
  return text;
}

bool Params::Entry::getInt(int32_t& out) const {
  using Limits = std::numeric_limits<int32_t>;
  const std::string* text = find();
  if (text) out = std::clamp<int64_t>(signedNumber(*text), Limits::min(), Limits::max());
  return text;
}

bool Params::Entry::getInt64(int64_t& out) const {
  const std::string* text = find();
  if (text) out = signedNumber(*text);
  return text;
}

bool Params::Entry::getUInt64(uint64_t& out) const {
  const std::string* text = find();
  if (text) out = unsignedNumber(*text);
  return text;
}

bool Params::Entry::getBool(bool& out) const {
  const std::string* text = find();
  if (text) out = !text->empty() && *text != "0" && !equalsIgnoreCase(*text, "false");
  return text;
}

bool Params::parseAssignment(std::string_view text) {
  const auto assignment = parseKeyValue(text);
  if (assignment) (*this)[assignment->key] = std::string(assignment->value);
  return assignment.has_value();
}

void Params::copyFrom(const Params& other) {
  for (const auto& [key, value] : other) entries_.insert_or_assign(key, value);
}

void Params::addWithPrefix(std::string_view prefix, const Params& other) {
  for (const auto& [key, value] : other) entries_.insert_or_assign(std::string(prefix) + "." + key, value);
}

Params Params::getChildParams(std::string_view child) const {
  Params result;
  const std::string prefix = std::string(child) + ".";
  if (child.empty()) return result;
  for (auto i = entries_.lower_bound(prefix); i != entries_.end() && i->first.starts_with(prefix); ++i) {
    result.entries_.emplace(i->first.substr(prefix.size()), i->second);
  }
  return result;
}

std::string Params::substitute(std::string_view text, std::vector<Unknown>& errors) const {
  std::string result;
  for (size_t i = 0; i < text.size();) {
    if (text[i] != '$') {
      result += text[i++];
      continue;
    }
    if (text.substr(i + 1, 1) == "$") {
      result += '$';
      i += 2;
      continue;
    }
    const bool braced = text.substr(i + 1, 1) == "{";
    const size_t start = i + 1 + braced;
    size_t end = start;
    if (braced) {
      end = std::min(text.find('}', start), text.size());
    } else {
      while (end < text.size() && isIdentifier(text.substr(start, end + 1 - start))) ++end;
    }
    const std::string_view name = text.substr(start, end - start);
    const bool closed = !braced || end < text.size();
    const size_t next = end + (braced && closed);
    const auto found = closed && !name.empty() ? entries_.find(name) : entries_.end();
    if (found == entries_.end()) errors.push_back({std::string(name), start});
    result += found == entries_.end() ? text.substr(i, next - i) : std::string_view(found->second);
    i = next;
  }
  return result;
}

}  // namespace kt
