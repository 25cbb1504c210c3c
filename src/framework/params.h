// The parameter values that a component is created with: text under dotted names, converted when it is read.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace kt {

class Params {
 public:
  /// A temporary object to read or write one value, which may be missing: `params["size"].getUInt64(size)`.
  class Entry;

  using Map = std::map<std::string, std::string, std::less<>>;

  Params() = default;
  Params(std::initializer_list<Map::value_type> entries) : entries_(entries) {}

  Entry operator[](std::string_view key);
  const Entry operator[](std::string_view key) const;
  bool has(std::string_view key) const { return entries_.contains(key); }

  Map::const_iterator begin() const { return entries_.begin(); }
  Map::const_iterator end() const { return entries_.end(); }
  size_t size() const { return entries_.size(); }
  bool operator==(const Params&) const = default;

  /// Stores "key=value" without the blanks around both parts. Returns false if one of them is missing.
  bool parseAssignment(std::string_view text);
  void copyFrom(const Params& other);
  /// Stores the other set's values under "prefix.key".
  void addWithPrefix(std::string_view prefix, const Params& other);
  /// The values for a child: "child.key" becomes "key".
  Params getChildParams(std::string_view child) const;

  /// A reference that `substitute` couldn't replace.
  struct Unknown {
    std::string name;  // empty if there is none after the '$'
    size_t position;   // of the name, in the original text
  };
  /// The text with $name and ${name} replaced by their values, and $$ by $. Unknown names stay unchanged.
  std::string substitute(std::string_view text, std::vector<Unknown>& errors) const;

 private:
  Map entries_;
};

class Params::Entry {
 public:
  // If the value is missing, these return false and don't change their output. Numbers are in C notation,
  // "true" is 1, and any other text that isn't a number is 0.
  bool getText(std::string& out) const;
  bool getUInt(uint32_t& out) const;    // out of range: the largest
  bool getUInt32(uint32_t& out) const;  // out of range: the low 32 bits
  bool getInt(int32_t& out) const;      // out of range: the nearest
  bool getInt64(int64_t& out) const;
  bool getUInt64(uint64_t& out) const;
  bool getBool(bool& out) const;  // false for "false", "0" and the empty text

  /// The stored text, or an empty one if there is none.
  const std::string& text() const;
  operator uint32_t() const { return read(&Entry::getUInt32); }
  operator uint64_t() const { return read(&Entry::getUInt64); }
  operator bool() const { return read(&Entry::getBool); }

  Entry(const Entry&) = default;
  void operator=(const Entry& other) { *this = std::string(other.text()); }
  void operator=(std::string value) { params_->entries_.insert_or_assign(key_, std::move(value)); }
  void operator=(const char* value) { *this = std::string(value); }
  template <class Number>
  requires std::is_arithmetic_v<Number>
  void operator=(Number value) { *this = std::to_string(value); }

 private:
  friend class Params;
  Entry(const Params* params, std::string_view key) : params_(const_cast<Params*>(params)), key_(key) {}
  const std::string* find() const;

  template <class Value>
  Value read(bool (Entry::*get)(Value&) const) const {
    Value value{};
    (this->*get)(value);
    return value;
  }

  Params* params_;  // only changed by entries that aren't const
  std::string key_;
};

inline Params::Entry Params::operator[](std::string_view key) { return {this, key}; }
inline const Params::Entry Params::operator[](std::string_view key) const { return {this, key}; }

}  // namespace kt
