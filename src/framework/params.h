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
  /// One value, present or not, for the length of a read or a write: `params["size"].getUInt64(size)`.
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

  /// Stores "key=value", both trimmed; false when one of them is missing.
  bool parseAssignment(std::string_view text);
  void copyFrom(const Params& other);
  /// Stores the other set's values under "prefix.key".
  void addWithPrefix(std::string_view prefix, const Params& other);
  /// The values of "child.key" under "key".
  Params getChildParams(std::string_view child) const;

  /// A reference that `substitute` couldn't replace.
  struct Unknown {
    std::string name;  // empty when there is none after the '$'
    size_t position;   // of the name, in the text as given
  };
  /// The text with $name and ${name} replaced by their values and $$ by $. What is unknown stays as it is.
  std::string substitute(std::string_view text, std::vector<Unknown>& errors) const;

 private:
  Map entries_;
};

class Params::Entry {
 public:
  // Each of these leaves its output alone and returns false when the value isn't there. Numbers are in C
  // notation, "true" is 1, and a text that is no number is 0.
  bool getText(std::string& out) const;
  bool getUInt(uint32_t& out) const;    // beyond the range: the largest
  bool getUInt32(uint32_t& out) const;  // beyond the range: the low 32 bits
  bool getInt(int32_t& out) const;      // beyond the range: the nearest
  bool getInt64(int64_t& out) const;
  bool getUInt64(uint64_t& out) const;
  bool getBool(bool& out) const;  // false are "false", "0" and the empty text

  /// The stored text; empty when there is none.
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

  Params* params_;  // written through only by an entry that isn't const
  std::string key_;
};

inline Params::Entry Params::operator[](std::string_view key) { return {this, key}; }
inline const Params::Entry Params::operator[](std::string_view key) const { return {this, key}; }

}  // namespace kt
