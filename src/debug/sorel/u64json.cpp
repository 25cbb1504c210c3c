#include "debug/sorel/u64json.h"

#include <bit>
#include <cstring>

#include "foundations/text.h"

namespace sorel {

static_assert(std::endian::native == std::endian::little, "texts are read directly from the words");

namespace {

constexpr uint64_t kLow60 = 0x0FFFFFFFFFFFFFFF;
constexpr uint64_t kLow56 = 0x00FFFFFFFFFFFFFF;
constexpr uint64_t kLow48 = 0x0000FFFFFFFFFFFF;

enum Escape : uint64_t {  // the highest eight bits of the words with WordKind::Escape
  kUnsigned = 0xC0,
  kSigned = 0xC1,
  kDouble = 0xCA,
  kLongText = 0xCC,
  kNull = 0xCD,
  kFalse = 0xCE,
  kTrue = 0xCF
};

uint64_t byteOf(uint64_t word) { return word >> 56; }
bool isShortText(uint64_t word) {
  return wordKindOf(word) >= WordKind::ShortText && wordKindOf(word) <= WordKind::LastShortText;
}
constexpr double kTwoTo63 = 9223372036854775808.0;

/// The length of a value in words, given its first one; 0 if no value can start with that.
uint64_t lengthOf(uint64_t word) {
  if (isShortText(word)) return (word & 0xFF) / 8 + 1;
  switch (wordKindOf(word)) {
    case WordKind::Number:
    case WordKind::NegativeNumber:
    case WordKind::HighNumber:
      return 1;
    case WordKind::NumberList:
      return (word & kLow60) + 1;
    case WordKind::Array:
    case WordKind::Object:
      return word & kLow60;
    case WordKind::Message:
      return word & kLow48;
    case WordKind::Escape:
      break;
    default:
      return 0;
  }
  switch (byteOf(word)) {
    case kUnsigned:
    case kSigned:
    case kDouble:
      return 2;
    case kLongText:
      return ((word & kLow56) + 7) / 8 + 1;
    case kNull:
    case kFalse:
    case kTrue:
      return 1;
    default:
      return 0;
  }
}

void check(bool good, const char* complaint) {
  if (!good) throw SorelErrorU64JsonEncodingError(complaint);
}

/// Checks the first value and everything in it, and returns what follows it.
WordSpan checkValue(WordSpan words, int depth) {
  check(depth < kMaxNesting, "Nested too deeply.");
  check(!words.empty(), "Out of data.");
  uint64_t head = words[0];
  uint64_t length = lengthOf(head);
  check(length > 0 && length <= words.size(), "A value's length doesn't fit its data.");
  WordSpan inside = words.first(length);
  auto checkText = [](WordSpan at) {
    check(!at.empty() && (isShortText(at[0]) || byteOf(at[0]) == kLongText), "Member name is not a string.");
    return checkValue(at, 0);
  };
  switch (const WordKind kind = wordKindOf(head)) {
    case WordKind::Array:
    case WordKind::Object: {
      check(length >= 2, kind == WordKind::Array ? "Malformatted array." : "Malformatted object.");
      uint64_t count = inside[1];
      for (inside = inside.subspan(2); count > 0; --count) {
        if (kind == WordKind::Object) inside = checkText(inside);
        inside = checkValue(inside, depth + 1);
      }
      check(inside.empty(), "A container is longer than its contents.");
      break;
    }
    case WordKind::Message: {
      check(length > 4 && byteOf(head) <= 0xE2, "Malformatted message.");
      check((head >> 48 & 0xFF) == 0x20, "Unrecognised JSON-RPC version");
      bool response = kindOf(words) == MessageKind::Response;
      bool failure = response && static_cast<int32_t>(inside[3]) != E_ok;
      inside = inside.subspan(response ? 4 : 3);
      if (!response || failure) inside = checkText(inside);
      check(response || (!inside.empty() && wordKindOf(inside[0]) == WordKind::Object), "Expected object.");
      if (!failure || !inside.empty()) inside = checkValue(inside, depth + 1);
      check(inside.empty(), "A message is longer than its contents.");
      break;
    }
    default:
      break;
  }
  return words.subspan(length);
}

[[noreturn]] void refuse(const char* complaint) { throw SorelErrorTypeMismatch(complaint); }

}  // namespace

// --- SorelValue ---

SorelValue SorelValue::fromWords(WordSpan words) {
  SorelValue value;
  value.value_ = Words(words.begin(), words.end());
  return value;
}

SorelValue::Type SorelValue::type() const {
  if (const Words* words = std::get_if<Words>(&value_)) return SorelU64JsonReader(*words).peekType();
  return static_cast<Type>(value_.index());
}

std::string_view SorelValue::typeName() const {
  constexpr std::string_view kNames[] = {"",       "Boolean", "NumberU64", "NumberS64", "NumberDouble",
                                         "String", "Array",   "Object",    ""};
  return kNames[static_cast<size_t>(type())];
}

bool SorelValue::toBool() const {
  if (const bool* value = std::get_if<bool>(&value_)) return *value;
  const uint64_t* u64 = std::get_if<uint64_t>(&value_);
  const int64_t* s64 = std::get_if<int64_t>(&value_);
  if (!u64 && !s64) refuse("Not implicitly converting Null/String/Array/Object/NumberDouble to bool.");
  uint64_t number = u64 ? *u64 : static_cast<uint64_t>(*s64);
  if (number > 1) refuse("Not implicitly converting non-0/1 integer to bool.");
  return number;
}

uint64_t SorelValue::toU64() const {
  if (const uint64_t* value = std::get_if<uint64_t>(&value_)) return *value;
  if (const bool* value = std::get_if<bool>(&value_)) return *value;
  const int64_t* value = std::get_if<int64_t>(&value_);
  if (!value) refuse("Not implicitly converting Null/String/Array/Object/NumberDouble to NumberU64.");
  if (*value < 0) refuse("Not implicitly converting negative integer to NumberU64.");
  return *value;
}

int64_t SorelValue::toS64() const {
  if (const int64_t* value = std::get_if<int64_t>(&value_)) return *value;
  if (const bool* value = std::get_if<bool>(&value_)) return *value;
  const uint64_t* value = std::get_if<uint64_t>(&value_);
  if (!value) refuse("Not implicitly converting Null/String/Array/Object/NumberDouble to NumberS64.");
  if (*value > INT64_MAX) refuse("Not implicitly converting high positive integer to NumberS64.");
  return *value;
}

double SorelValue::toDouble() const {
  if (const double* value = std::get_if<double>(&value_)) return *value;
  if (const uint64_t* value = std::get_if<uint64_t>(&value_)) return *value;
  if (const int64_t* value = std::get_if<int64_t>(&value_)) return *value;
  if (const bool* value = std::get_if<bool>(&value_)) return *value;
  refuse("Not implicitly converting Null/String/Array/Object to NumberDouble.");
}

const std::string& SorelValue::toString() const {
  if (const std::string* text = std::get_if<std::string>(&value_)) return *text;
  refuse("Not implicitly converting non-String to String.");
}

WordSpan SorelValue::words() const {
  if (const Words* words = std::get_if<Words>(&value_)) return *words;
  refuse("getU64JsonDataForObjectOrArray() may only be called for Object or Array.");
}

bool SorelValue::isEmpty() const {
  if (const std::string* text = std::get_if<std::string>(&value_)) return text->empty();
  if (const Words* words = std::get_if<Words>(&value_)) {
    if (words->empty()) return true;
    constexpr uint64_t kEmptySizes[] = {1, 0, 2, 2, 0, 0, 3, 0};      // by WordKind, from NumberList up
    const bool isResponse = kindOf(*words) == MessageKind::Response;  // these have one more word
    return words->size() <= kEmptySizes[words->front() >> 60 & 7] + isResponse;
  }
  return type() == Type::Null || toDouble() == 0;
}

// --- Writing ---

void SorelU64JsonWriter::putU64(uint64_t value) {
  if (value > kLow60 && wordKindOf(value) != WordKind::HighNumber)
    words_.push_back(uint64_t{kUnsigned} << 56);
  words_.push_back(value);
}

void SorelU64JsonWriter::putS64(int64_t value) {
  constexpr int64_t kLimit = int64_t{1} << 60;
  if (value < -kLimit || value >= kLimit) {
    copy(Words{uint64_t{kSigned} << 56, static_cast<uint64_t>(value)});
  } else {
    words_.push_back(value < 0 ? value & 0x1FFFFFFFFFFFFFFF : value);
  }
}

void SorelU64JsonWriter::putDouble(double value) {
  copy(Words{uint64_t{kDouble} << 56, std::bit_cast<uint64_t>(value)});
}

void SorelU64JsonWriter::putString(std::string_view text) {
  // In the short form, the seventh character is also the first word's tag, so it must be printable ASCII.
  bool isShort = text.size() < 7 || (text.size() <= 255 && static_cast<signed char>(text[6]) >= 0x20);
  size_t start = words_.size();
  words_.resize(start + (isShort ? text.size() / 8 + 1 : (text.size() + 7) / 8 + 1));
  words_[start] =
      isShort ? firstWord(WordKind::ShortText, text.size()) : uint64_t{kLongText} << 56 | text.size();
  if (!text.empty()) {
    std::memcpy(reinterpret_cast<char*>(&words_[start]) + (isShort ? 1 : 8), text.data(), text.size());
  }
}

void SorelU64JsonWriter::putValue(const SorelValue& value) {
  switch (value.type()) {
    case SorelValue::Type::Null:
      return putNull();
    case SorelValue::Type::Boolean:
      return putBool(value.toBool());
    case SorelValue::Type::NumberU64:
      return putU64(value.toU64());
    case SorelValue::Type::NumberS64:
      return putS64(value.toS64());
    case SorelValue::Type::NumberDouble:
      return putDouble(value.toDouble());
    case SorelValue::Type::String:
      return putString(value.toString());
    default:
      return copy(value.words());
  }
}

void SorelU64JsonWriter::putWords(WordSpan values) {
  words_.push_back(firstWord(WordKind::NumberList, values.size()));
  copy(values);
}

// --- Reading ---

uint64_t SorelU64JsonReader::peek() const {
  check(!atEnd(), "Out of data.");
  return words_[0];
}

WordSpan SorelU64JsonReader::take(size_t count) {
  if (count == 0 || count > words_.size()) {
    words_ = {};
    throw SorelErrorU64JsonEncodingError("Out of data.");
  }
  WordSpan taken = words_.first(count);
  words_ = words_.subspan(count);
  return taken;
}

size_t SorelU64JsonReader::valueWordCount() const {
  uint64_t word = peek();
  uint64_t length = lengthOf(word);
  const WordKind kind = wordKindOf(word);
  const bool hasOwnLength = kind == WordKind::Array || kind == WordKind::Object || kind == WordKind::Message;
  if (length == 0 && !hasOwnLength) {
    throw SorelErrorU64JsonEncodingError(kt::formatText("Invalid MSB%d in uint64_t 0x%llX.",
                                                        kind == WordKind::Escape ? 8 : 4,
                                                        static_cast<unsigned long long>(word)));
  }
  return length;
}

SorelValue::Type SorelU64JsonReader::peekType() const {
  using Type = SorelValue::Type;
  uint64_t word = peek();
  valueWordCount();
  if (isShortText(word)) return Type::String;
  switch (wordKindOf(word)) {
    case WordKind::Number:
    case WordKind::HighNumber:
      return Type::NumberU64;
    case WordKind::NegativeNumber:
      return Type::NumberS64;
    case WordKind::NumberList:
    case WordKind::Array:
      return Type::Array;
    case WordKind::Object:
      return Type::Object;
    case WordKind::Message:
      return Type::Message;
    default:
      break;
  }
  switch (byteOf(word)) {
    case kUnsigned:
      return Type::NumberU64;
    case kSigned:
      return Type::NumberS64;
    case kDouble:
      return Type::NumberDouble;
    case kLongText:
      return Type::String;
    case kNull:
      return Type::Null;
    default:
      return Type::Boolean;
  }
}

WordSpan SorelU64JsonReader::skipValue() { return take(valueWordCount()); }

std::string_view SorelU64JsonReader::readText(const char* complaint) {
  uint64_t word = peek();
  bool isShort = isShortText(word);
  if (!isShort && byteOf(word) != kLongText) {
    // An object whose members have no names is damaged, and not just of an unexpected type.
    if (std::string_view(complaint).starts_with("Member name"))
      throw SorelErrorU64JsonEncodingError(complaint);
    throw SorelErrorTypeMismatch(complaint);
  }
  const char* bytes = reinterpret_cast<const char*>(skipValue().data());
  return isShort ? std::string_view(bytes + 1, word & 0xFF) : std::string_view(bytes + 8, word & kLow56);
}

/// The next value as a number: 'u'nsigned, 's'igned or 'd'ouble, or 0 if it isn't a number.
struct SorelU64JsonReader::Number {
  char kind = 0;
  uint64_t bits = 0;
  double asDouble() const { return std::bit_cast<double>(bits); }
};

SorelU64JsonReader::Number SorelU64JsonReader::peekNumber() const {
  WordSpan words = SorelU64JsonReader(*this).skipValue();
  switch (wordKindOf(words[0])) {
    case WordKind::Number:
    case WordKind::HighNumber:
      return {'u', words[0]};
    case WordKind::NegativeNumber:
      return {'s', words[0] | 0xF000000000000000};
    default:
      break;
  }
  switch (byteOf(words[0])) {
    case kFalse:
      return {'u', 0};
    case kTrue:
      return {'u', 1};
    case kUnsigned:
      return {'u', words[1]};
    case kSigned:
      return {'s', words[1]};
    case kDouble:
      return {'d', words[1]};
    default:
      return {};
  }
}

uint64_t SorelU64JsonReader::readU64() {
  Number number = peekNumber();
  if (number.kind == 0) refuse("Cannot convert non-numeric type to Number.");
  if (number.kind == 's' && static_cast<int64_t>(number.bits) < 0) {
    refuse("Cannot convert negative number to NumberU64.");
  }
  if (number.kind == 'd') {
    double value = number.asDouble();
    if (!(value >= 0 && value < 2 * kTwoTo63)) refuse("Double out of range when converting to NumberU64.");
    number.bits = static_cast<uint64_t>(value);
  }
  skipValue();
  return number.bits;
}

int64_t SorelU64JsonReader::readS64() {
  Number number = peekNumber();
  if (number.kind == 0 || wordKindOf(peek()) == WordKind::HighNumber) {
    refuse("Cannot convert non-numeric type or high positive number to NumberS64.");
  }
  if (number.kind == 'u' && number.bits > INT64_MAX)
    refuse("Cannot convert high positive number to NumberS64.");
  if (number.kind == 'd') {
    double value = number.asDouble();
    if (!(value >= -kTwoTo63 && value < kTwoTo63))
      refuse("Double out of range when converting to NumberS64.");
    number.bits = static_cast<uint64_t>(static_cast<int64_t>(value));
  }
  skipValue();
  return static_cast<int64_t>(number.bits);
}

double SorelU64JsonReader::readDouble() {
  Number number = peekNumber();
  if (number.kind == 0) refuse("Cannot convert non-numeric type to double.");
  skipValue();
  if (number.kind == 'd') return number.asDouble();
  return number.kind == 'u' ? static_cast<double>(number.bits)
                            : static_cast<double>(static_cast<int64_t>(number.bits));
}

bool SorelU64JsonReader::readBool() {
  uint64_t word = peek();
  if (word > 1 && byteOf(word) != kFalse && byteOf(word) != kTrue) refuse("Cannot convert value to bool.");
  skipValue();
  return word == 1 || byteOf(word) == kTrue;
}

Words SorelU64JsonReader::readU64Array() {
  const WordKind kind = wordKindOf(peek());
  if (kind == WordKind::NumberList) {
    WordSpan words = skipValue().subspan(1);
    return Words(words.begin(), words.end());
  }
  if (kind != WordKind::Array) refuse("Expected an array of uint64_t (msb = 0x8 or msb = 0xa)");
  SorelU64JsonReader before = *this;
  Words values;
  try {
    for (SorelU64JsonReader elements = openArray(); !elements.atEnd();) values.push_back(elements.readU64());
  } catch (...) {
    *this = before;
    throw;
  }
  return values;
}

SorelValue SorelU64JsonReader::readValue() {
  switch (peekType()) {
    case SorelValue::Type::Null:
      if (peek() & kLow56) refuse("Got non-Null value when expecting Null.");
      skipValue();
      return {};
    case SorelValue::Type::Boolean:
      return readBool();
    case SorelValue::Type::NumberU64:
      return readU64();
    case SorelValue::Type::NumberS64:
      return readS64();
    case SorelValue::Type::NumberDouble:
      return readDouble();
    case SorelValue::Type::String:
      return readText();
    default:
      return SorelValue::fromWords(skipValue());
  }
}

SorelU64JsonReader SorelU64JsonReader::openContainer(bool object) {
  uint64_t word = peek();
  if (wordKindOf(word) != (object ? WordKind::Object : WordKind::Array))
    refuse(object ? "Expected object." : "Expected array.");
  check(words_.size() >= 2, "Out of data.");
  check(lengthOf(word) <= words_.size(),
        object ? "Object length exceeds data length." : "Array length exceeds data length.");
  check(lengthOf(word) >= 2, object ? "Malformatted object." : "Malformatted array.");
  return SorelU64JsonReader(skipValue().subspan(2));
}

SorelU64JsonReader SorelU64JsonReader::openArray() { return openContainer(false); }
ObjectReader SorelU64JsonReader::openObject() { return ObjectReader(openContainer(true)); }

std::optional<SorelU64JsonReader> ObjectReader::find(std::string_view name) const {
  for (SorelU64JsonReader reader = members_; !reader.atEnd(); reader.skipValue()) {
    if (reader.readText("Member name is not a string.") == name) return reader;
  }
  return std::nullopt;
}

void checkWords(WordSpan words) { check(checkValue(words, 0).empty(), "More than one value."); }

// --- Messages ---

Message::Message(WordSpan words) {
  check(words.size() >= 4, "Out of data.");
  kind = kindOf(words);
  bool response = kind == MessageKind::Response;
  if (kind != MessageKind::Request && kind != MessageKind::Notification && !response)
    refuse("Expected request.");
  check((words[0] >> 48 & 0xFF) == 0x20, "Unrecognised JSON-RPC version");
  uint64_t length = lengthOf(words[0]);
  check(length <= words.size(),
        response ? "Response length exceeds data length." : "Request length exceeds data length.");
  check(length > 4, response ? "Malformatted response." : "Malformatted request.");
  requestId = kind == MessageKind::Notification ? 0 : words[1];
  instId = words[2];
  if (response) {
    errorCode = static_cast<int32_t>(words[3]);
    result = words.subspan(4, length - 4);
  } else {
    SorelU64JsonReader reader(words.subspan(3, length - 3));
    method = reader.readText();
    params = reader.rest();
  }
}

namespace {

/// Writes a message's first words and, at the end, its length.
class MessageWriter : public SorelU64JsonWriter {
 public:
  MessageWriter(MessageKind kind, uint64_t requestId, uint64_t instId) {
    copy(Words{uint64_t{static_cast<uint8_t>(kind)} << 56 | uint64_t{0x20} << 48, requestId, instId});
  }
  Words finish() {
    if (words().size() > kLow48) throw SorelInternalError("U64JSON encoding error: message too large");
    words()[0] |= words().size();
    return std::move(words());
  }
};

}  // namespace

Words makeRequest(std::string_view method, uint64_t instId, const Members& args, bool notification,
                  uint64_t requestId) {
  MessageWriter writer(notification ? MessageKind::Notification : MessageKind::Request, requestId, instId);
  writer.putString(method);
  {
    SorelU64JsonWriter::Container params = writer.beginObject();
    params.member("instId", instId);
    for (const auto& [name, value] : args) params.member(name, value);
  }
  return writer.finish();
}

Words makeResponse(uint64_t requestId, const SorelValue& result) {
  MessageWriter writer(MessageKind::Response, requestId, callerOf(requestId));
  writer.copy(Words{E_ok});
  writer.putValue(result);
  return writer.finish();
}

Words makeErrorResponse(uint64_t requestId, int32_t code, std::string_view message, const SorelValue& data) {
  MessageWriter writer(MessageKind::Response, requestId, callerOf(requestId));
  writer.copy(Words{static_cast<uint64_t>(int64_t{code})});
  writer.putString(message);
  if (data.type() != SorelValue::Type::Null) writer.putValue(data);
  return writer.finish();
}

Words retargetRequest(WordSpan request, uint64_t instId) {
  Words copy(request.begin(), request.end());
  copy[2] = instId;
  std::optional<SorelU64JsonReader> argument = Message(copy).args().find("instId");
  if (argument && argument->valueWordCount() == 1) copy[argument->rest().data() - copy.data()] = instId;
  return copy;
}

Words toNotification(WordSpan request) {
  Words copy(request.begin(), request.end());
  copy[0] = copy[0] << 8 >> 8 | uint64_t{static_cast<uint8_t>(MessageKind::Notification)} << 56;
  copy[1] = 0;
  return copy;
}

Words withRequestId(WordSpan message, uint64_t requestId) {
  Words copy(message.begin(), message.end());
  copy[1] = requestId;
  if (kindOf(copy) == MessageKind::Response) copy[2] = callerOf(requestId);
  return copy;
}

}  // namespace sorel
