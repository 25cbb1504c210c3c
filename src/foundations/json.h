// JSON documents: values with strict type checks, and their conversion from and to text. Strings hold bytes;
// a byte that isn't printable ASCII is written as an escape.
#pragma once

#include <concepts>
#include <cstdint>
#include <exception>
#include <initializer_list>
#include <iosfwd>
#include <limits>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace kt {

class JSONValue {
 public:
  using Object = std::map<std::string, JSONValue, std::less<>>;
  using Array = std::vector<JSONValue>;

  // The kinds in the order of the variant below. An integer is a NegativeInteger exactly when it is below
  // zero.
  enum class Type { Null, Bool, UnsignedInteger, NegativeInteger, FloatingPoint, String, Array, Object };

  /// Thrown by an invalid access. The message is for users.
  class SerializationException : public std::exception {
   public:
    explicit SerializationException(std::string message) : message_(std::move(message)) {}
    const char* what() const noexcept override { return message_.c_str(); }

   private:
    std::string message_;
  };
  struct OutOfRange : SerializationException {
    using SerializationException::SerializationException;
  };
  struct Overflow : SerializationException {
    using SerializationException::SerializationException;
  };
  struct Underflow : SerializationException {
    using SerializationException::SerializationException;
  };
  struct WrongType : SerializationException {
    WrongType(const char* actual, const char* expected);
  };

  JSONValue() = default;
  JSONValue(std::same_as<bool> auto value) : content_(value) {}
  template <std::integral T>
  requires(!std::same_as<T, bool>) JSONValue(T value) {
    if (std::cmp_less(value, 0)) {
      content_ = static_cast<int64_t>(value);
    } else {
      content_ = static_cast<uint64_t>(value);
    }
  }
  /// A whole number becomes an integer if it fits into 64 bits.
  JSONValue(double value);
  JSONValue(std::string text) : content_(std::move(text)) {}
  JSONValue(std::string_view text) : content_(std::string(text)) {}
  JSONValue(const char* text) : content_(std::string(text)) {}
  JSONValue(Array elements) : content_(std::move(elements)) {}
  JSONValue(Object members) : content_(std::move(members)) {}
  static JSONValue makeArray(size_t size = 0) { return Array(size); }
  static JSONValue makeObject() { return Object(); }

  Type type() const { return static_cast<Type>(content_.index()); }
  const char* typeName() const;
  bool isString() const { return type() == Type::String; }
  bool isInteger() const { return type() == Type::UnsignedInteger || type() == Type::NegativeInteger; }
  bool isFloatingPoint() const { return type() == Type::FloatingPoint; }
  bool isObject() const { return type() == Type::Object; }
  bool isArray() const { return type() == Type::Array; }
  bool isNull() const { return type() == Type::Null; }

  /// Returns the integer, or throws if it doesn't fit into the type.
  template <std::integral T>
  requires(!std::same_as<T, bool>) T get()
  const {
    using Limits = std::numeric_limits<T>;
    return static_cast<T>(integer(Limits::min(), Limits::max()));
  }
  /// Also converts an integer, if a double can hold it exactly.
  double getDouble() const;
  bool getBool() const;
  const std::string& getString() const;
  const Array& getArray() const;
  const Object& getObject() const;
  Array& getArray() { return const_cast<Array&>(std::as_const(*this).getArray()); }
  Object& getObject() { return const_cast<Object&>(std::as_const(*this).getObject()); }

  /// The size of an array or an object.
  size_t size() const;
  /// Returns the array, so that calls can be chained.
  JSONValue& append(JSONValue element);
  const JSONValue& at(size_t index) const;
  const JSONValue& at(std::string_view key) const;
  bool has(std::string_view key) const { return getObject().contains(key); }
  /// Returns the member. A missing one is added as null.
  JSONValue& operator[](std::string_view key);

  /// Replaces the value with an empty text, array or object.
  template <class T>
  T& emplace() {
    return content_.emplace<T>();
  }

  bool operator==(const JSONValue&) const = default;

 private:
  /// The integer's bits. Throws if it isn't between the limits.
  uint64_t integer(int64_t min, uint64_t max) const;

  std::variant<std::monostate, bool, uint64_t, int64_t, double, std::string, Array, Object> content_;
};

/// Writes documents. The pretty layout has one line for each member; integers that aren't negative can be
/// written in hexadecimal, which the reader understands.
class JSONStreamWriter {
 public:
  /// Members named in `first` come first in every object.
  explicit JSONStreamWriter(bool hexIntegers = false, bool pretty = true,
                            std::initializer_list<std::string_view> first = {})
      : hexIntegers_(hexIntegers), pretty_(pretty), first_(first) {}

  std::ostream& write(std::ostream& out, const JSONValue& value) const;

 private:
  void append(std::string& text, const JSONValue& value, unsigned depth) const;
  void appendObject(std::string& text, const JSONValue::Object& members, unsigned depth) const;

  bool hexIntegers_;
  bool pretty_;
  std::vector<std::string_view> first_;
};

/// Reads one document from a text. Besides JSON, it accepts hexadecimal integers. Strings are printable ASCII
/// with escapes up to \u00ff, one for each byte. If a member is repeated, the last one counts.
class JSONReader {
 public:
  explicit JSONReader(std::string_view text) : text_(text) {}

  /// If the text isn't a document, returns false; `value` is then null, and `errorText` says why and where.
  /// With `allowTrailing`, anything may follow the document.
  bool parse(JSONValue& value, bool allowTrailing = false);
  /// "Error: Invalid value\nat line 0 column 5\n"; both count from 0.
  const std::string& errorText() const { return errorText_; }

 private:
  static constexpr unsigned kMaxDepth = 500;  // so that no input can exhaust the stack

  int peek() const { return place_ < text_.size() ? static_cast<unsigned char>(text_[place_]) : -1; }
  bool take(char wanted);
  bool takeWord(std::string_view word);
  size_t takeDigits();
  void skipWhitespace();
  bool fail(std::string_view message);

  bool readValue(JSONValue& value, unsigned depth);
  bool readObject(JSONValue::Object& members, unsigned depth);
  bool readArray(JSONValue::Array& elements, unsigned depth);
  bool readNumber(JSONValue& value);
  bool readString(std::string& text);
  bool readEscape(std::string& text);

  std::string_view text_;
  size_t place_ = 0;
  std::string errorText_;
};

}  // namespace kt
