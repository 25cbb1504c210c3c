#include "debug/sorel/json_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

#include "foundations/escapes.h"
#include "foundations/text.h"

namespace sorel {

namespace {

// --- UTF-8 ---

/// The length of the text's first character, or 0 if that isn't valid UTF-8.
size_t utf8Length(std::string_view text) {
  const auto first = static_cast<uint8_t>(text[0]);
  const size_t length = first < 0x80   ? 1
                        : first < 0xC2 ? 0
                        : first < 0xE0 ? 2
                        : first < 0xF0 ? 3
                        : first < 0xF5 ? 4
                                       : 0;
  if (length > text.size()) return 0;
  uint32_t code = first & 0xFF >> (length + 1);
  for (const char c : text.substr(1, std::max<size_t>(length, 1) - 1)) {
    if ((c & 0xC0) != 0x80) return 0;
    code = code << 6 | (c & 0x3F);
  }
  const bool tooLong = (length == 3 && code < 0x800) || (length == 4 && code < 0x10000);
  return tooLong || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000) ? 0 : length;
}

// --- Printing ---

class Printer {
 public:
  explicit Printer(JsonFormat format) : format_(format) {}

  void value(SorelU64JsonReader& reader, int level) {
    if (level > kMaxNesting) throw SorelErrorU64JsonEncodingError("nested too deeply");
    switch (reader.peekType()) {
      case SorelValue::Type::Null:
        reader.skipValue(), out += "null";
        break;
      case SorelValue::Type::Boolean:
        out += reader.readBool() ? "true" : "false";
        break;
      case SorelValue::Type::NumberU64:
        number(reader.readU64());
        break;
      case SorelValue::Type::NumberS64:
        number(reader.readS64());
        break;
      case SorelValue::Type::NumberDouble:
        number(reader.readDouble());
        break;
      case SorelValue::Type::String:
        out += jsonQuote(reader.readText());
        break;
      case SorelValue::Type::Array:
        array(reader, level);
        break;
      case SorelValue::Type::Object: {
        List list(*this, '{', level);
        reader.openObject().forEach([&](std::string_view name, SorelU64JsonReader member) {
          list.name(name);
          value(member, level + 1);
        });
        list.close('}');
        break;
      }
      case SorelValue::Type::Message:
        message(Message(reader.skipValue()), level);
        break;
    }
  }

  std::string out;

 private:
  bool indented() const { return format_ == JsonFormat::Indented || format_ == JsonFormat::Dump; }
  bool isForPeople() const { return format_ == JsonFormat::Log || format_ == JsonFormat::Dump; }

  /// The brackets, separators and indentation of one array or object.
  class List {
   public:
    List(Printer& printer, char open, int level) : printer_(printer), level_(level) {
      printer.out += open;
      if (printer.indented()) printer.out += '\n';
    }
    void close(char bracket) {
      if (!empty_ && printer_.indented()) printer_.out += '\n';
      indent(level_);
      printer_.out += bracket;
    }
    void next() {
      if (!empty_) printer_.out += printer_.indented() ? ",\n" : printer_.isForPeople() ? ", " : ",";
      empty_ = false;
      indent(level_ + 1);
    }
    void name(std::string_view name) {
      next();
      printer_.out += printer_.isForPeople() ? std::string(name) : jsonQuote(name);
      printer_.out += printer_.indented() ? ": " : ":";
    }

   private:
    void indent(int level) {
      if (printer_.indented()) printer_.out.append(4 * level, ' ');
    }
    Printer& printer_;
    int level_;
    bool empty_ = true;
  };

  void array(SorelU64JsonReader& reader, int level) {
    List list(*this, '[', level);
    if (wordKindOf(reader.rest()[0]) == WordKind::NumberList) {
      for (uint64_t word : reader.skipValue().subspan(1)) list.next(), number(word);
    } else {
      for (SorelU64JsonReader elements = reader.openArray(); !elements.atEnd();) {
        list.next();
        value(elements, level + 1);
      }
    }
    list.close(']');
  }

  void message(const Message& message, int level) {
    List list(*this, '{', level);
    auto member = [&](std::string_view name, WordSpan words) {
      list.name(name);
      SorelU64JsonReader reader(words);
      value(reader, level + 1);
      return reader.rest();
    };
    list.name("jsonrpc");
    out += "\"2.0\"";
    if (message.kind != MessageKind::Notification) list.name("id"), number(message.requestId);
    if (message.kind != MessageKind::Response) {
      list.name("method");
      out += jsonQuote(message.method);
      member("params", message.params);
    } else if (message.errorCode == E_ok) {
      member("result", message.result);
    } else {
      list.name("error");
      List error(*this, '{', level + 1);
      error.name("code");
      out += std::to_string(message.errorCode);
      if (isForPeople()) out += " /*" + errorCodeText(message.errorCode) + "*/";
      error.name("message");
      SorelU64JsonReader reader(message.result);
      value(reader, level + 2);
      if (!reader.atEnd()) error.name("data"), value(reader, level + 2);
      error.close('}');
    }
    list.close('}');
  }

  template <std::integral T>
  void number(T value) {
    constexpr bool isSigned = std::is_signed_v<T>;
    auto bits = static_cast<uint64_t>(value);
    bool fits = isSigned
                    ? static_cast<int64_t>(value) >= -INT32_MAX && static_cast<int64_t>(value) <= INT32_MAX
                    : bits <= UINT32_MAX;
    if (format_ == JsonFormat::SplitNumbers && !fits) {
      out += kt::formatText("{\"__Sorel%c64H\":%u,\"__Sorel64L\":%u}", isSigned ? 'S' : 'U',
                            static_cast<unsigned>(bits >> 32), static_cast<unsigned>(bits));
      return;
    }
    out += std::to_string(value);
    if (isForPeople() && bits >= 10) {
      out += kt::formatText(isSigned ? " /*%#llx*/" : " /*%#llxu*/", static_cast<unsigned long long>(bits));
    }
  }
  void number(double value) {
    char text[32];
    if (std::isfinite(value)) {
      out.append(text, std::to_chars(text, std::end(text), value).ptr);
    } else {
      out += "null";  // JSON has no such numbers
    }
  }

  JsonFormat format_;
};

// --- Parsing ---

class Parser {
 public:
  Parser(std::string_view text, SorelU64JsonWriter& out)
      : at_(text.data()), end_(at_ + text.size()), out_(out) {}

  void document() {
    value(0);
    if (at_ != end_) fail("unexpected text after end of JSON value ('" + rest() + "')");
  }

 private:
  [[noreturn]] static void fail(std::string message) { throw SorelErrorJsonParseError(std::move(message)); }

  std::string rest() const {
    constexpr size_t kEnough = 200;
    std::string_view text(at_, end_ - at_);
    return std::string(text.substr(0, kEnough)) + (text.size() > kEnough ? "..." : "");
  }
  char peek() const { return at_ == end_ ? '\0' : *at_; }
  void skipSpace() {
    while (at_ != end_ && kt::kWhiteSpace.find(*at_) != std::string_view::npos) ++at_;
  }
  /// If this character is next, skips it and the white space after it.
  bool accept(char c) {
    if (peek() != c) return false;
    ++at_;
    skipSpace();
    return true;
  }
  bool acceptWord(std::string_view word) {
    if (!std::string_view(at_, end_ - at_).starts_with(word)) return false;
    at_ += word.size();
    return true;
  }

  void value(int depth) {
    if (depth > kMaxNesting) fail("JSON value is nested too deeply");
    skipSpace();
    char c = peek();
    if (at_ == end_) fail("unexpected end of string or missing JSON value");
    if (c == '"' || c == '\'') {
      out_.putString(string());
    } else if (c == '+' || c == '-' || isdigit(static_cast<unsigned char>(c))) {
      number();
    } else if (c == '[') {
      array(depth);
    } else if (c == '{') {
      object(depth);
    } else if (acceptWord("true")) {
      out_.putBool(true);
    } else if (acceptWord("false")) {
      out_.putBool(false);
    } else if (acceptWord("null")) {
      out_.putNull();
    } else {
      fail("syntax error at '" + rest() + "', expected JSON value");
    }
    skipSpace();
  }

  /// Reads an integer in C notation and returns its end, or null if there is none.
  const char* integer(uint64_t& value, bool& outOfRange) const {
    const char* digits = at_;
    bool negative = peek() == '-';
    if (negative || peek() == '+') ++digits;
    auto isHex = [&] {
      return end_ - digits > 2 && (digits[1] | 0x20) == 'x' && isxdigit(uint8_t(digits[2]));
    };
    int base = digits == end_ || *digits != '0' ? 10 : isHex() ? 16 : 8;
    auto [stop, error] = std::from_chars(digits + (base == 16 ? 2 : 0), end_, value, base);
    outOfRange = error == std::errc::result_out_of_range;
    if (negative) value = -value;
    return error == std::errc::invalid_argument ? nullptr : stop;
  }

  void number() {
    uint64_t value = 0;
    bool outOfRange = false;
    const char* stop = integer(value, outOfRange);
    if (!stop) fail("syntax error at '" + rest() + "' in integer");
    // A call with an integer that is too large is still a call, and gets an error as its answer.
    if (outOfRange || (stop != end_ && std::string_view(".eEpP").find(*stop) != std::string_view::npos))
      return real();
    peek() == '-' ? out_.putS64(static_cast<int64_t>(value)) : out_.putU64(value);
    at_ = stop;
  }

  void real() {
    const char* digits = at_ + (peek() == '+' || peek() == '-');
    bool hex = end_ - digits > 2 && (digits[1] | 0x20) == 'x';
    double value = 0;
    auto [stop, error] = std::from_chars(digits + (hex ? 2 : 0), end_, value,
                                         hex ? std::chars_format::hex : std::chars_format::general);
    if (error == std::errc::invalid_argument)
      fail("syntax error at '" + rest() + "' in floating point value");
    if (error != std::errc()) {
      fail("floating point value out of range at '" + rest() + "' (must be representable as double)");
    }
    out_.putDouble(peek() == '-' ? -value : value);
    at_ = stop;
  }

  /// Reads a list of plain integers, up to its ']'. For any other list, returns false and reads nothing.
  bool plainNumbers() {
    const char* start = at_;
    Words values;
    while (values.empty() || peek() != ']') {
      skipSpace();
      bool outOfRange = false;
      const char* stop = integer(values.emplace_back(), outOfRange);
      if (!stop || outOfRange || stop == end_ || (*stop != ',' && *stop != ']')) {
        at_ = start;
        return false;
      }
      at_ = stop + (*stop == ',');
    }
    ++at_;
    out_.putWords(values);
    return true;
  }

  void array(int depth) {
    ++at_;
    if (plainNumbers()) return;
    SorelU64JsonWriter::Container array = out_.beginArray();
    skipSpace();
    if (accept(']')) return;
    do {
      array.count();
      value(depth + 1);
    } while (accept(','));
    if (!accept(']')) fail("syntax error in array: expected , or ] after value at '" + rest() + "'");
  }

  void object(int depth) {
    ++at_;
    skipSpace();
    size_t start = out_.words().size();
    {
      SorelU64JsonWriter::Container object = out_.beginObject();
      while (!accept('}')) {
        object.count();
        out_.putString(memberName());
        skipSpace();
        if (!accept(':'))
          fail("syntax error in object: expected colon after member name at '" + rest() + "'");
        value(depth + 1);
        if (!accept(',') && peek() != '}') {
          fail("syntax error in object: expected , or } after value at '" + rest() + "'");
        }
      }
    }
    joinNumber(start);
  }

  std::string memberName() {
    if (peek() == '"') return string();
    const char* start = at_;
    while (at_ != end_ && (isalnum(static_cast<unsigned char>(*at_)) || *at_ == '_')) ++at_;
    if (at_ == start || isdigit(static_cast<unsigned char>(*start))) {
      at_ = start;
      fail("unexpected char in object at '" + rest() + "', expected member name");
    }
    return std::string(start, at_);
  }

  /// If an object contains the two halves of a 64-bit number, replaces it with that number.
  void joinNumber(size_t start) {
    std::optional<uint64_t> high, low;
    bool isSigned = false, good = true;
    SorelU64JsonReader reader(WordSpan(out_.words()).subspan(start));
    reader.openObject().forEach([&](std::string_view name, SorelU64JsonReader member) {
      bool isHigh = name == "__SorelU64H" || name == "__SorelS64H";
      std::optional<uint64_t>& half = isHigh ? high : low;
      good = good && member.peekType() == SorelValue::Type::NumberU64 && member.rest()[0] <= UINT32_MAX;
      if (!isHigh && name != "__Sorel64L") return;
      good = good && !half;
      if (good) half = member.readU64();
      isSigned |= name == "__SorelS64H";
    });
    if (!good || !high || !low) return;
    out_.words().resize(start);
    uint64_t value = *high << 32 | *low;
    isSigned ? out_.putS64(static_cast<int64_t>(value)) : out_.putU64(value);
  }

  std::string string() {
    const char quote = *at_++;
    std::string text;
    while (at_ != end_ && *at_ != quote) {
      if (*at_ == '\\') {
        ++at_;
        escape(text);
      } else {
        text += *at_++;
      }
    }
    if (at_ == end_) fail("syntax error in string: missing closing quote (unexpected end of string)");
    ++at_;
    return text;
  }

  /// Reads the digits after the 'u' at the current position, and moves on to the last of them.
  uint32_t hexadecimal() {
    if (end_ - at_ < 5) fail("syntax error in string: unexpected end of string in \\u espace");
    uint32_t code = 0;
    if (std::from_chars(at_ + 1, at_ + 5, code, 16).ptr != at_ + 5)
      fail("syntax error in string: syntax error in \\u espace '" + std::string(at_ + 1, 4) + "'");
    at_ += 4;
    return code;
  }

  void escape(std::string& text) {
    constexpr std::string_view kEscapes = "\"'/\\bfnrtv", kMeanings = "\"'/\\\b\f\n\r\t\v";
    char c = peek();
    if (size_t i = kEscapes.find(c); c && i != std::string_view::npos) {
      text += kMeanings[i];
    } else if (c != 'u') {
      fail(std::string("syntax error in string: unknown escape sequence '\\") + c + "'");
    } else {
      uint32_t code = hexadecimal();
      if (code >= 0xD800 && code < 0xDC00 && std::string_view(at_ + 1, end_ - at_ - 1).starts_with("\\u")) {
        const char* first = std::exchange(at_, at_ + 2);
        const uint32_t second = hexadecimal();
        if (second >= 0xDC00 && second < 0xE000)
          code = 0x10000 + ((code - 0xD800) << 10 | (second - 0xDC00));
        else
          at_ = first;
      }
      kt::appendUtf8(text, code);
    }
    ++at_;
  }

  const char* at_;
  const char* end_;
  SorelU64JsonWriter& out_;
};

/// The message that an object contains, if it is a complete JSON-RPC message without other members.
std::optional<Words> messageFromObject(const ObjectReader& object) {
  using Type = SorelValue::Type;
  std::optional<uint64_t> id;
  std::optional<std::string_view> method;
  std::string_view kind;  // the last member that says what the object is
  WordSpan content;
  bool good = true, version = false;
  object.forEach([&](std::string_view name, SorelU64JsonReader member) {
    Type type = member.peekType();
    if (name == "jsonrpc") {
      version = type == Type::String && member.readText() == "2.0";
      good = good && version;
    } else if (name == "id") {
      good = good && (type == Type::NumberU64 || type == Type::NumberS64);
      if (good) id = type == Type::NumberU64 ? member.readU64() : static_cast<uint64_t>(member.readS64());
    } else if (name == "method") {
      good = good && type == Type::String;
      if (good) method = member.readText();
      kind = "params";
    } else if (name == "params" || name == "result" || name == "error") {
      kind = name;
      content = member.rest();
    } else {
      good = false;
    }
  });
  if (!good || !version || kind.empty()) return std::nullopt;
  if (kind == "params") {
    if (!method) return std::nullopt;
    uint64_t instId = 0;
    Members args;
    if (!content.empty() && SorelU64JsonReader(content).peekType() == Type::Object) {
      ObjectReader params = SorelU64JsonReader(content).openObject();
      try {
        params.getOptional("instId", instId);
      } catch (const SorelErrorTypeMismatch&) {
        instId = kNone;  // no instance has it, so the caller gets an error
      }
      params.forEach([&](std::string_view name, SorelU64JsonReader member) {
        args.emplace_back(name, member.readValue());
      });
    }
    return makeRequest(*method, instId, args, !id, id.value_or(0));
  }
  if (!id) return std::nullopt;
  SorelU64JsonReader reader(content);
  if (kind == "result") return makeResponse(*id, reader.readValue());
  ObjectReader error = reader.openObject();
  SorelValue data;
  error.getOptional("data", data);
  return makeErrorResponse(*id, static_cast<int32_t>(error.get<int64_t>("code")),
                           error.get<std::string>("message"), data);
}

}  // namespace

std::string printJson(WordSpan words, JsonFormat format, bool* good) {
  Printer printer(format);
  SorelU64JsonReader reader(words);
  if (good) *good = true;
  try {
    printer.value(reader, 0);
  } catch (const SorelErrorException& error) {
    printer.out += "(encoding error: " + error.getMessage() + ")";
    if (good) *good = false;
  }
  return std::move(printer.out);
}

std::string jsonQuote(std::string_view text) {
  constexpr std::string_view kSpecial = "\b\t\n\f\r\"\\", kEscapes = "btnfr\"\\";
  std::string quoted = "\"";
  while (!text.empty()) {
    const char c = text[0];
    const size_t length = utf8Length(text);
    if (const size_t i = kSpecial.find(c); i != std::string_view::npos) {
      quoted += {'\\', kEscapes[i]};
    } else if (length == 0 || static_cast<uint8_t>(c) < 0x20) {  // a stray byte or a control character
      quoted += kt::formatText("\\u%04x", static_cast<uint8_t>(c));
    } else {
      quoted += text.substr(0, length);
    }
    text.remove_prefix(std::max<size_t>(length, 1));
  }
  return quoted + '"';
}

Words parseJson(std::string_view text) {
  SorelU64JsonWriter words;
  Parser(text, words).document();
  return std::move(words.words());
}

Words parseJsonRpc(std::string_view text) {
  Words words = parseJson(text);
  SorelU64JsonReader reader(words);
  if (reader.peekType() != SorelValue::Type::Object) return words;
  return messageFromObject(reader.openObject()).value_or(std::move(words));
}

}  // namespace sorel
