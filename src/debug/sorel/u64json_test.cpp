#include "debug/sorel/u64json.h"

#include <gtest/gtest.h>

#include <random>

#include "debug/sorel/json_text.h"

namespace sorel {
namespace {

template <class T>
Words encode(const T& value) {
  SorelU64JsonWriter writer;
  writer.write(value);
  return writer.words();
}

template <class T>
T decode(const Words& words) {
  return SorelU64JsonReader(words).read<T>();
}

std::string complaintOf(auto action) {
  try {
    action();
  } catch (const SorelErrorException& error) {
    return error.getMessage();
  }
  return "";
}

TEST(U64Json, WritesWhatPeersExpect) {
  const std::pair<Words, Words> cases[] = {
      {encode(""), {0x2000000000000000}},
      {encode("instId"), {0x20644974736E6906}},
      {encode("seventh"), {0x68746E6576657307}},
      {encode("sixsix\n"), {0xCC00000000000007, 0x0A786973786973}},
      {encode(uint64_t{0x0FFFFFFFFFFFFFFF}), {0x0FFFFFFFFFFFFFFF}},
      {encode(uint64_t{1} << 60), {0xC000000000000000, 0x1000000000000000}},
      {encode(uint64_t{0xF} << 60), {0xF000000000000000}},
      {encode(int64_t{-1}), {0x1FFFFFFFFFFFFFFF}},
      {encode(-(int64_t{1} << 60)), {0x1000000000000000}},
      {encode(int64_t{1} << 60), {0xC100000000000000, 0x1000000000000000}},
      {encode(0.5), {0xCA00000000000000, 0x3FE0000000000000}},
      {encode(Words{7, 8}), {0x8000000000000002, 7, 8}},
      {encode(std::vector<std::string>{}), {0xA000000000000002, 0}},
      {encode(SorelValueMap{{"a", true}}), {0xB000000000000004, 1, 0x2000000000006101, 0xCF00000000000000}},
      {makeRequest("ping", 5, {}, false, 7),
       {0xE020000000000008, 7, 5, 0x200000676E697004, 0xB000000000000004, 1, 0x20644974736E6906, 5}},
      {makeResponse(0x500000007, {}), {0xE220000000000005, 0x500000007, 5, 0, 0xCD00000000000000}},
  };
  for (const auto& [words, expected] : cases) EXPECT_EQ(words, expected);
  EXPECT_EQ(encode(std::string(255, 'x')).size(), 32u);
  EXPECT_EQ(encode(std::string(256, 'x')).size(), 33u);
}

TEST(U64Json, ConvertsNumbersOnlyWhereNothingIsLost) {
  EXPECT_EQ(decode<uint64_t>(encode(true)), 1u);
  EXPECT_EQ(decode<uint64_t>(encode(3.9)), 3u);
  EXPECT_EQ(decode<int64_t>(encode(-2.0)), -2);
  EXPECT_EQ(decode<double>(encode(~uint64_t{0})), 18446744073709551616.0);
  EXPECT_TRUE(decode<bool>({1}));
  const Words negative = encode(-1), large = encode(~uint64_t{0}), text = encode("x");
  EXPECT_EQ(complaintOf([&] { decode<uint64_t>(negative); }), "Cannot convert negative number to NumberU64.");
  EXPECT_EQ(complaintOf([&] { decode<int64_t>(large); }),
            "Cannot convert non-numeric type or high positive number to NumberS64.");
  EXPECT_EQ(complaintOf([&] { decode<uint64_t>(text); }), "Cannot convert non-numeric type to Number.");
  EXPECT_EQ(complaintOf([] { decode<uint64_t>(encode(1.9e19)); }),
            "Double out of range when converting to NumberU64.");
  EXPECT_EQ(complaintOf([] { decode<bool>({2}); }), "Cannot convert value to bool.");
  EXPECT_EQ(complaintOf([] { decode<SorelValue>({0xCD00000000000001}); }),
            "Got non-Null value when expecting Null.");
  EXPECT_EQ(complaintOf([] { decode<uint32_t>(encode(uint64_t{1} << 32)); }), "Number out of range.");
  EXPECT_EQ(complaintOf([] { SorelValue(-1).toU64(); }),
            "Not implicitly converting negative integer to NumberU64.");
  EXPECT_EQ(complaintOf([] { SorelValue(2).toBool(); }),
            "Not implicitly converting non-0/1 integer to bool.");
}

struct Leaf {
  uint64_t id = kNone;
  std::string note;
  static auto fields() { return kt::listOf(required("id", &Leaf::id), optional("note", &Leaf::note)); }
};
struct Tree {
  std::string name;
  uint64_t parent = kNone;
  std::vector<Leaf> leaves;
  std::optional<Leaf> crown;
  SorelValue extra;
  static auto fields() {
    return kt::listOf(required("name", &Tree::name), optional("parent", &Tree::parent),
                      optional("leaves", &Tree::leaves), optional("crown", &Tree::crown),
                      optional("extra", &Tree::extra));
  }
};

TEST(U64Json, CarriesRecordsByTheirFields) {
  Tree tree{.name = "oak", .parent = 0, .leaves = {{1, "green"}, {2, ""}}, .crown = Leaf{3, ""}, .extra = 0};
  Words words = encode(tree);
  EXPECT_EQ(printJson(words, JsonFormat::Log),
            R"({name:"oak", parent:0, leaves:[{id:1, note:"green"}, {id:2}], crown:{id:3}})");
  EXPECT_EQ(encode(decode<Tree>(words)), words);
  EXPECT_EQ(printJson(encode(Tree{}), JsonFormat::Log), R"({name:""})");
  try {
    decode<Tree>(parseJson("{name: 'x', leaves: [{note: 'no id'}]}"));
    FAIL();
  } catch (const SorelErrorUnknownMember& error) {
    EXPECT_STREQ(
        error.what(),
        "SorelErrorUnknownMember(errorCode=E_unknown_member, message=Unknown object member., data={name:\"id\"})");
  }
}

TEST(U64Json, ValuesKnowWhetherTheyAreEmpty) {
  for (const char* text : {"null", "false", "0", "0.0", "''", "[]", "{}"}) {
    EXPECT_TRUE(SorelU64JsonReader(parseJson(text)).readValue().isEmpty()) << text;
  }
  for (const char* text : {"true", "1", "-1", "0.1", "' '", "[0]", "{a:0}"}) {
    EXPECT_FALSE(SorelU64JsonReader(parseJson(text)).readValue().isEmpty()) << text;
  }
  EXPECT_TRUE(SorelValue(-0.0).isEmpty());
  EXPECT_TRUE(SorelValue(Words{}).isEmpty());
}

TEST(U64Json, RefusesHostileWords) {
  const Words good =
      makeRequest("memory_write", 3, {{"data", Words{1, 2, 3}}, {"note", "a longer text than most"}});
  EXPECT_NO_THROW(checkWords(good));
  Words deep(2000, 0);
  for (size_t i = 0; i < 1000; ++i)
    deep[2 * i] = 0xA000000000000000 | (2000 - 2 * i), deep[2 * i + 1] = i < 999;
  const Words cases[] = {
      {},
      {0xA000000000000000, 0},                         // a container without any words
      {0xB000000000000001, 1},                         // one without room for its count
      {0x8FFFFFFFFFFFFFFF},                            // 2^60 numbers
      {0xCCFFFFFFFFFFFFFF, 0},                         // a text of 2^56 bytes
      {0xC9FFFFFFFFFFFFFF, 0},                         // never finished
      {0xA000000000000003, 0xFFFFFFFFFFFFFFFF, 1},     // fewer elements than announced
      {0xB000000000000004, 1, 1, 1},                   // a name that is a number
      {0xE020000000000004, 0, 0, 0x2000000000000000},  // no params
      {0xE220000000000005, 0, 0, 1, 1},                // an error without a message
      deep,
  };
  for (const Words& words : cases) EXPECT_THROW(checkWords(words), SorelErrorU64JsonEncodingError);
  for (size_t length = 0; length < good.size(); ++length) {
    EXPECT_THROW(checkWords(WordSpan(good).first(length)), SorelErrorU64JsonEncodingError) << length;
  }
}

// Words that pass the check can be printed and read without an error. Others don't cause a crash.
TEST(U64Json, SurvivesDamagedWords) {
  const Words samples[] = {
      makeRequest("eventStream_create", 3,
                  {{"fields", std::vector<std::string>{"A", "B"}}, {"x", 1.5}, {"y", -1}}),
      makeErrorResponse(9, E_io_error, "message", SorelValueMap{{"name", "a name of some length"}}),
      makeResponse(9, std::vector<Leaf>{{1, "a"}, {2, "b"}}),
  };
  std::mt19937_64 random(1);
  int passed = 0;
  for (int round = 0; round < 100000; ++round) {
    Words words = samples[round % 3];
    for (int i = 0; i < 1 + round % 3; ++i) {
      uint64_t& word = words[random() % words.size()];
      word = random() % 2 ? word ^ uint64_t { 1 } << random() % 64 : random() << random() % 64;
    }
    try {
      checkWords(words);
    } catch (const SorelErrorU64JsonEncodingError&) {
      printJson(words, JsonFormat::Dump);
      continue;
    }
    ++passed;
    bool good = false;
    printJson(words, JsonFormat::Compact, &good);
    EXPECT_TRUE(good);
  }
  EXPECT_GT(passed, 1000);
}

TEST(Errors, AreNamedAsInTheProtocol) {
  EXPECT_EQ(E_unknown_resource_name, 0xE157);
  EXPECT_EQ(E_argument_type_mismatch, 0xE12C);
  EXPECT_EQ(errorCodeText(-176), "E_u64json_encoding_error");
  EXPECT_EQ(errorCodeText(0xE158), "(unknown error code 0xe158)");
  EXPECT_EQ(errorCodeText(-5), "(unknown error code -0x0005)");
}

}  // namespace
}  // namespace sorel
