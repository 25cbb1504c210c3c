// U64JSON: Sorel's encoding of values and messages as 64-bit words, both in the program and on the wire.
//
// The first word of every value contains its kind and length, so that readers can skip any value. One pair of
// templates writes and reads plain C++ values, vectors, maps and records. A record is a struct with a list of
// its fields:
//
//   struct InstanceInfo {
//     uint64_t instId = 0;
//     std::string instName;
//     static auto fields() { return kt::listOf(required("instId", &InstanceInfo::instId), ...); }
//   };
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "debug/sorel/errors.h"
#include "foundations/list_of.h"

namespace sorel {

using Words = std::vector<uint64_t>;
using WordSpan = std::span<const uint64_t>;

/// The deepest nesting of a valid value. This limit keeps hostile input from exhausting the stack.
constexpr int kMaxNesting = 500;

/// How to read a value: the highest four bits of its first word.
enum class WordKind : uint8_t {
  Number = 0x0,          // the word is the number
  NegativeNumber = 0x1,  // the same, once these bits are set
  ShortText = 0x2,       // up to 0x7, because its seventh character is here; the lowest byte is its length
  LastShortText = 0x7,
  NumberList = 0x8,  // the rest of the word is a count, and each of the next words is a number
  Array = 0xA,       // the rest is the length in words; the next word is the number of elements
  Object = 0xB,      // the same, with a text and a value for each member
  Escape = 0xC,      // the highest eight bits say what it is
  Message = 0xE,
  HighNumber = 0xF,  // the word is the number
};
constexpr WordKind wordKindOf(uint64_t word) { return static_cast<WordKind>(word >> 60); }
constexpr uint64_t firstWord(WordKind kind, uint64_t rest) {
  return static_cast<uint64_t>(kind) << 60 | rest;
}

/// Stands for "no id", "no address" and the like.
constexpr uint64_t kNone = ~uint64_t{0};

/// One field of a record.
template <class Record, class Member>
struct Field {
  std::string_view name;
  Member Record::*member;
  bool required;         // readers fail if it is missing
  bool isAlwaysWritten;  // otherwise it is left out if it has its default value
};
template <class Record, class Member>
constexpr Field<Record, Member> required(std::string_view name, Member Record::*member) {
  return {name, member, true, true};
}
template <class Record, class Member>
constexpr Field<Record, Member> optional(std::string_view name, Member Record::*member) {
  return {name, member, false, false};
}
/// Always written, but readers also accept records without the field.
template <class Record, class Member>
constexpr Field<Record, Member> written(std::string_view name, Member Record::*member) {
  return {name, member, false, true};
}

template <class T>
concept Record = requires {
  T::fields();
};
template <class T>
concept Text = std::convertible_to<const T&, std::string_view>;
template <class T>
concept Map = requires {
  typename T::mapped_type;
};

/// A value whose kind is known only at run time. Arrays, objects and whole messages stay encoded.
class SorelValue {
 public:
  enum class Type { Null, Boolean, NumberU64, NumberS64, NumberDouble, String, Array, Object, Message };

  SorelValue() = default;
  SorelValue(bool value) : value_(value) {}
  SorelValue(std::unsigned_integral auto value) : value_(uint64_t{value}) {}
  SorelValue(std::signed_integral auto value) : value_(int64_t{value}) {}
  SorelValue(double value) : value_(value) {}
  SorelValue(std::string text) : value_(std::move(text)) {}
  SorelValue(std::string_view text) : value_(std::string(text)) {}
  SorelValue(const char* text) : value_(std::string(text)) {}
  /// A record, a list or a map.
  template <class T>
  requires(!Text<T> && !std::is_arithmetic_v<T> && (Record<T> || Map<T> || requires(T t) { t.begin(); }))
      SorelValue(const T& value);
  /// Takes one array, object or message that is already encoded.
  static SorelValue fromWords(WordSpan words);

  Type type() const;
  /// The type's name in the descriptions of functions and attributes; empty for null and messages.
  std::string_view typeName() const;

  bool toBool() const;
  uint64_t toU64() const;
  int64_t toS64() const;
  double toDouble() const;
  const std::string& toString() const;
  /// The encoded words of an array, an object or a message.
  WordSpan words() const;

  /// Whether the value is null, false, zero, or an empty text, array, object or message.
  bool isEmpty() const;

  bool operator==(const SorelValue&) const = default;

 private:
  std::variant<std::monostate, bool, uint64_t, int64_t, double, std::string, Words> value_;
};

using SorelValueMap = std::map<std::string, SorelValue, std::less<>>;
/// Members of an object, in the order in which they are written.
using Members = std::vector<std::pair<std::string_view, SorelValue>>;

/// Appends values to a buffer of words.
class SorelU64JsonWriter {
 public:
  /// An array or object that is being written. The destructor completes it.
  class Container {
   public:
    Container(SorelU64JsonWriter& writer, WordKind kind)
        : writer_(writer), kind_(kind), start_(writer.words_.size()) {
      writer.words_.insert(writer.words_.end(), {kOpen, 0});
    }
    ~Container() { writer_.words_[start_] = firstWord(kind_, writer_.words_.size() - start_); }
    Container(const Container&) = delete;

    /// Counts an element, or a member, that the caller then writes itself. A member is a name and a value.
    void count() { ++writer_.words_[start_ + 1]; }
    template <class T>
    void element(const T& value) {
      count();
      writer_.write(value);
    }
    template <class T>
    void member(std::string_view name, const T& value) {
      count();
      writer_.putString(name);
      writer_.write(value);
    }

   private:
    static constexpr uint64_t kOpen = 0xC9FFFFFFFFFFFFFF;  // no reader accepts it
    SorelU64JsonWriter& writer_;
    WordKind kind_;
    size_t start_;
  };

  Container beginArray() { return Container(*this, WordKind::Array); }
  Container beginObject() { return Container(*this, WordKind::Object); }

  void putNull() { words_.push_back(0xCD00000000000000); }
  void putBool(bool value) { words_.push_back(value ? 0xCF00000000000000 : 0xCE00000000000000); }
  void putU64(uint64_t value);
  void putS64(int64_t value);
  void putDouble(double value);
  void putString(std::string_view text);
  void putValue(const SorelValue& value);
  /// Writes a list of plain numbers in the compact form.
  void putWords(WordSpan values);
  /// Appends words that are already complete values.
  void copy(WordSpan words) { words_.insert(words_.end(), words.begin(), words.end()); }

  template <class T>
  void write(const T& value);

  const Words& words() const { return words_; }
  Words& words() { return words_; }

 private:
  template <class R, class M>
  static bool isWritten(const Field<R, M>& field, const R& record);

  Words words_;
};

class ObjectReader;

/// Reads values one after the other. If a value has the wrong kind, the reader stays in front of it.
class SorelU64JsonReader {
 public:
  explicit SorelU64JsonReader(WordSpan words) : words_(words) {}

  bool atEnd() const { return words_.empty(); }
  WordSpan rest() const { return words_; }
  SorelValue::Type peekType() const;
  size_t valueWordCount() const;

  /// Skips the next value and returns its words.
  WordSpan skipValue();
  /// Reads a text. The result refers to the words; it isn't a copy.
  std::string_view readText(const char* complaint = "Value is not a string.");
  uint64_t readU64();
  int64_t readS64();
  double readDouble();
  bool readBool();
  Words readU64Array();
  SorelValue readValue();
  ObjectReader openObject();
  /// Returns a reader for only the array's elements.
  SorelU64JsonReader openArray();

  template <class T>
  void read(T& value);
  template <class T>
  T read() {
    T value{};
    read(value);
    return value;
  }

 private:
  struct Number;
  Number peekNumber() const;
  SorelU64JsonReader openContainer(bool object);
  uint64_t peek() const;
  WordSpan take(size_t count);

  WordSpan words_;
};

/// Reads the members of an object, in order or by name.
class ObjectReader {
 public:
  explicit ObjectReader(SorelU64JsonReader members) : members_(members) {}

  /// A reader in front of the value of the first member with this name.
  std::optional<SorelU64JsonReader> find(std::string_view name) const;
  /// Calls `visit` for each member, with its name and a reader for only its value.
  template <class Visitor>
  void forEach(Visitor visit) const {
    for (SorelU64JsonReader reader = members_; !reader.atEnd();) {
      std::string_view name = reader.readText("Member name is not a string.");
      visit(name, SorelU64JsonReader(reader.skipValue()));
    }
  }

  template <class T>
  void get(std::string_view name, T& value) const {
    if (!getOptional(name, value)) throw SorelErrorUnknownMember(name);
  }
  template <class T>
  T get(std::string_view name) const {
    T value{};
    get(name, value);
    return value;
  }
  /// If there is no such member, returns false and doesn't change the value.
  template <class T>
  bool getOptional(std::string_view name, T& value) const;

 private:
  SorelU64JsonReader members_;
};

/// Throws SorelErrorU64JsonEncodingError unless the words are exactly one well-formed value.
void checkWords(WordSpan words);

// --- Messages ---

enum class MessageKind : uint8_t { Request = 0xE0, Notification = 0xE1, Response = 0xE2 };

/// The parts of a message. They refer to its words, which must outlive them.
struct Message {
  MessageKind kind;
  uint64_t requestId;  // the caller's instance id in the upper half, the number of its call in the lower
  uint64_t instId;     // the receiver
  // a request or notification
  std::string_view method;
  WordSpan params;
  // a response
  int32_t errorCode = E_ok;
  WordSpan result;  // the result, or the error's message and its data if there is any

  explicit Message(WordSpan words);
  ObjectReader args() const { return SorelU64JsonReader(params).openObject(); }
};

inline MessageKind kindOf(WordSpan message) { return static_cast<MessageKind>(message[0] >> 56); }
inline uint64_t receiverOf(WordSpan message) { return message[2]; }
inline uint64_t callerOf(uint64_t requestId) { return requestId >> 32; }

/// Every request starts with the argument "instId"; `args` are added to it.
Words makeRequest(std::string_view method, uint64_t instId, const Members& args, bool notification = false,
                  uint64_t requestId = 0);
Words makeResponse(uint64_t requestId, const SorelValue& result);
/// If `data` is null, the answer contains none.
Words makeErrorResponse(uint64_t requestId, int32_t code, std::string_view message,
                        const SorelValue& data = {});
/// The same request, addressed to another instance.
Words retargetRequest(WordSpan request, uint64_t instId);
/// The same request as a notification, which isn't answered.
Words toNotification(WordSpan request);
/// The same request or response with another id.
Words withRequestId(WordSpan message, uint64_t requestId);

// --- Templates ---

template <class T>
requires(!Text<T> && !std::is_arithmetic_v<T> &&
         (Record<T> || Map<T> || requires(T t) { t.begin(); })) SorelValue::SorelValue(const T& value) {
  SorelU64JsonWriter writer;
  writer.write(value);
  value_ = std::move(writer.words());
}

template <class R, class M>
bool SorelU64JsonWriter::isWritten(const Field<R, M>& field, const R& record) {
  if (field.isAlwaysWritten) return true;
  const M& value = record.*field.member;
  if constexpr (std::is_same_v<M, SorelValue>) {
    return !value.isEmpty();
  } else if constexpr (requires { value.empty(); }) {
    return !value.empty();
  } else if constexpr (requires { value.has_value(); }) {
    return value.has_value();
  } else if constexpr (!std::equality_comparable<M>) {
    return true;
  } else {
    static const R kNew;
    return value != kNew.*field.member;
  }
}

template <class T>
void SorelU64JsonWriter::write(const T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    putBool(value);
  } else if constexpr (std::unsigned_integral<T>) {
    putU64(value);
  } else if constexpr (std::signed_integral<T>) {
    putS64(value);
  } else if constexpr (std::is_same_v<T, double>) {
    putDouble(value);
  } else if constexpr (Text<T>) {
    putString(value);
  } else if constexpr (std::is_same_v<T, SorelValue>) {
    putValue(value);
  } else if constexpr (std::is_same_v<T, Words>) {
    putWords(value);
  } else if constexpr (Record<T>) {
    Container object = beginObject();
    T::fields()([&](const auto&... field) {
      ((isWritten(field, value) ? object.member(field.name, value.*field.member) : void()), ...);
    });
  } else if constexpr (requires { value.has_value(); }) {
    write(*value);
  } else if constexpr (Map<T> || std::is_same_v<T, Members>) {
    Container object = beginObject();
    for (const auto& [name, member] : value) object.member(name, member);
  } else {
    Container array = beginArray();
    for (const auto& element : value) array.element(element);
  }
}

template <class T>
void SorelU64JsonReader::read(T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    value = readBool();
  } else if constexpr (std::integral<T>) {
    SorelU64JsonReader behind = *this;
    const auto number = [&] {
      if constexpr (std::signed_integral<T>)
        return behind.readS64();
      else
        return behind.readU64();
    }();
    if (!std::in_range<T>(number)) throw SorelErrorTypeMismatch("Number out of range.");
    *this = behind;
    value = static_cast<T>(number);
  } else if constexpr (std::is_same_v<T, double>) {
    value = readDouble();
  } else if constexpr (std::is_same_v<T, std::string>) {
    value = readText();
  } else if constexpr (std::is_same_v<T, SorelValue>) {
    value = readValue();
  } else if constexpr (std::is_same_v<T, Words>) {
    value = readU64Array();
  } else if constexpr (Record<T>) {
    ObjectReader object = openObject();
    T::fields()([&](const auto&... field) {
      ((field.required ? object.get(field.name, value.*field.member)
                       : void(object.getOptional(field.name, value.*field.member))),
       ...);
    });
  } else if constexpr (requires { value.has_value(); }) {
    read(value.emplace());
  } else if constexpr (Map<T>) {
    value.clear();
    openObject().forEach(
        [&](std::string_view name, SorelU64JsonReader member) { member.read(value[std::string(name)]); });
  } else {
    value.clear();
    for (SorelU64JsonReader elements = openArray(); !elements.atEnd();) elements.read(value.emplace_back());
  }
}

template <class T>
bool ObjectReader::getOptional(std::string_view name, T& value) const {
  std::optional<SorelU64JsonReader> reader = find(name);
  if (!reader) return false;
  try {
    reader->read(value);
  } catch (SorelErrorTypeMismatch& mismatch) {
    mismatch.setName(name);
    throw;
  }
  return true;
}

}  // namespace sorel
