#include "foundations/json.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <sstream>

namespace kt {
namespace {

std::string write(const JSONValue& value, const JSONStreamWriter& writer = JSONStreamWriter(false, false)) {
  std::ostringstream out;
  writer.write(out, value);
  return out.str();
}

JSONValue read(std::string_view text) {
  JSONReader reader(text);
  JSONValue value;
  EXPECT_TRUE(reader.parse(value)) << text.substr(0, 100) << ": " << reader.errorText();
  return value;
}

template <class Error, class Access>
void expectError(Access access, const char* message) {
  try {
    access();
    ADD_FAILURE() << "no error: " << message;
  } catch (const Error& error) {
    EXPECT_STREQ(error.what(), message);
  }
}

TEST(JSONValue, ChecksKindAndRange) {
  using J = JSONValue;
  EXPECT_EQ(J(255).get<uint8_t>(), 255);
  EXPECT_EQ(J(-128).get<int8_t>(), -128);
  EXPECT_EQ(J(1ull << 63).get<uint64_t>(), 1ull << 63);
  EXPECT_EQ(J(1ull << 53).getDouble(), std::pow(2, 53));
  expectError<J::Overflow>([] { J(300).get<uint8_t>(); }, "Value 300 is too large for uint8");
  expectError<J::Overflow>([] { J(1ull << 63).get<int64_t>(); },
                           "Value 9223372036854775808 is too large for int64");
  expectError<J::Underflow>([] { J(-1).get<uint32_t>(); }, "Value -1 is too small for uint32");
  expectError<J::Underflow>([] { J(-129).get<int8_t>(); }, "Value -129 is too small for int8");
  expectError<J::WrongType>([] { J((1ull << 53) + 1).getDouble(); },
                            "tried to access value of type integer as floating point");
  expectError<J::WrongType>([] { J().getBool(); }, "tried to access value of type null as true");
  expectError<J::WrongType>([] { J(true)["a"]; }, "tried to access value of type true as object");
  expectError<J::OutOfRange>([] { J::makeObject().at("b"); }, "JSON object has no key \"b\"");
  expectError<J::OutOfRange>([] { J::makeArray(3).at(3); },
                             "JSON array index out of range (index 3 but array size 3)");
}

TEST(JSONValue, KeepsWholeDoublesAsIntegers) {
  EXPECT_EQ(JSONValue(-0.0), JSONValue(0));
  EXPECT_EQ(JSONValue(-3.0), JSONValue(-3));
  EXPECT_EQ(JSONValue(0x1p64 - 2048), JSONValue(0ull - 2048));
  for (const double value : {3.5, 1e30, 0x1p64, double(INFINITY)})
    EXPECT_TRUE(JSONValue(value).isFloatingPoint()) << value;
}

TEST(JSON, WritesBothLayouts) {
  const JSONValue value = read(R"({"e":{}, "b":[1,2,3], "a":1, "c":{"d":null}})");
  EXPECT_EQ(write(value), R"({"a":1,"b":[1,2,3],"c":{"d":null},"e":{}})");
  EXPECT_EQ(write(value, JSONStreamWriter()), R"({
    "a" : 1,
    "b" : [1, 2, 3],
    "c" : {
        "d" : null
    },
    "e" : {
    }
})");
  EXPECT_EQ(write(read("[255, 0, -255]"), JSONStreamWriter(true)), "[0xff, 0x0, -255]");
  EXPECT_EQ(write(read(R"({"a":1,"version":2,"component":3})"),
                  JSONStreamWriter(false, false, {"component", "version"})),
            R"({"component":3,"version":2,"a":1})");
}

TEST(JSON, ReadsWhatItWrites) {
  JSONValue all = JSONValue::makeArray();
  std::mt19937_64 random(1);
  for (int i = 0; i < 20000; ++i) {
    const uint64_t bits = random() >> (random() % 64);
    const double number = std::bit_cast<double>(random());
    all.append(bits).append(static_cast<int64_t>(random()));
    if (std::isfinite(number)) all.append(number).append(number / 3);
  }
  for (const double number : {0.1, 5e-324, 1.7976931348623157e308, 1234567.5}) all.append(number);
  std::string bytes;
  for (int byte = 0; byte < 256; ++byte) bytes += static_cast<char>(byte);
  JSONValue object = JSONValue::makeObject();
  object[bytes] = bytes;
  all.append(object);
  EXPECT_TRUE(read(write(all)) == all);
  EXPECT_TRUE(read(write(all, JSONStreamWriter(true))) == all);
}

TEST(JSON, ReadsNumbersAndStrings) {
  const struct {
    const char* text;
    JSONValue value;
  } cases[] = {
      {" 0x1F\r\n", 31},
      {"-0", 0},
      {"1.0", 1},
      {"1e2", 100},
      {"2.5e-1", 0.25},
      {R"("\u00e9\/\t")", "\xE9/\t"},
      {R"({"a":1,"a":2})", JSONValue::Object{{"a", 2}}},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(read(text), value) << text;
}

TEST(JSON, SaysWhatIsWrongAndWhere) {
  const struct {
    std::string text;
    const char* error;
    int line, column;
  } cases[] = {
      {"", "Number has no integral part", 0, 0},
      {"12 34", "Non-whitespace characters found after object", 0, 3},
      {"{\"a\":1,\n }", "Invalid object, expecting another member after ','", 1, 1},
      {"[1,\n 2,]", "Number has no integral part", 1, 3},
      {std::string("[1,\0 2]", 7), "Number has no integral part", 0, 3},
      {"{\"a\" 1}", "Invalid pair", 0, 5},
      {"-0x1", "Negative hexadecimal number", 0, 3},
      {"0x", "Invalid hex number", 0, 2},
      {"01", "Invalid non-zero number with leading zero", 0, 1},
      {".5", "Number has no integral part", 0, 0},
      {"1.", "Number has a decimal point but no fractional digits", 0, 2},
      {"1e", "Number has exponent with no digits", 0, 2},
      {"18446744073709551616", "Number is out of range", 0, 20},
      {"tru", "Invalid value", 0, 3},
      {"\"a\tb\"", "Invalid string", 0, 2},
      {"\"abc", "Invalid string", 0, 4},
      {R"("\u01")", "\\u must be followed by 4 hex digits in the range 0000-00FF", 0, 3},
      {R"("\u0100")", "\\u must be followed by 4 hex digits in the range 0000-00FF. Value out of range", 0,
       3},
  };
  for (const auto& [text, error, line, column] : cases) {
    JSONReader reader(text);
    JSONValue value = 1;
    EXPECT_FALSE(reader.parse(value)) << text;
    EXPECT_TRUE(value.isNull());
    EXPECT_EQ(reader.errorText(), std::string("Error: ") + error + "\nat line " + std::to_string(line) +
                                      " column " + std::to_string(column) + "\n")
        << text;
  }
  JSONReader reader("12 34");
  JSONValue value;
  EXPECT_TRUE(reader.parse(value, true));
  EXPECT_EQ(value, JSONValue(12));
}

TEST(JSON, RefusesEndlessNesting) {
  JSONValue value;
  for (const char* open : {"[", "{\"a\":"}) {
    std::string text;
    for (int i = 0; i < 100000; ++i) text += open;
    EXPECT_FALSE(JSONReader(text).parse(value));
  }
  std::string list = "[0";
  for (int i = 0; i < 100000; ++i) list += ",1";
  EXPECT_EQ(read(list + "]").size(), 100001u);
}

}  // namespace
}  // namespace kt
