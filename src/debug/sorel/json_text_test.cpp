#include "debug/sorel/json_text.h"

#include <gtest/gtest.h>

#include <random>

namespace sorel {
namespace {

std::string complaintOf(std::string_view text) {
  try {
    parseJson(text);
  } catch (const SorelErrorJsonParseError& error) {
    return error.getMessage();
  }
  return "";
}

TEST(JsonText, ReadsTheRelaxedForm) {
  const std::pair<const char*, Words> cases[] = {
      {"[1,2,3]", {0x8000000000000003, 1, 2, 3}},
      {" [ 1,2,] ", {0x8000000000000002, 1, 2}},
      {"[-1]", {0x8000000000000001, ~uint64_t{0}}},
      {"[1, 2.5]", {0xA000000000000005, 2, 1, 0xCA00000000000000, 0x4004000000000000}},
      {"[[1],[]]", {0xA000000000000006, 2, 0x8000000000000001, 1, 0xA000000000000002, 0}},
      {"0x10", {16}},
      {"010", {8}},
      {"-5", {0x1FFFFFFFFFFFFFFB}},
      {"1e3", {0xCA00000000000000, 0x408F400000000000}},
      {"-0x1p3", {0xCA00000000000000, 0xC020000000000000}},
      {"18446744073709551616", {0xCA00000000000000, 0x43F0000000000000}},
      {"{a:'\\u00e9\\x',}", {}},
      {"{a:'\\u00e9'}", {0xB000000000000004, 1, 0x2000000000006101, 0x2000000000A9C302}},
      {R"({"__SorelU64H":1,"__Sorel64L":2})", {0x100000002}},
      {R"({"__SorelS64H":4294967295,"__Sorel64L":4294967295})", {0x1FFFFFFFFFFFFFFF}},
  };
  for (const auto& [text, words] : cases) {
    if (words.empty()) {
      EXPECT_THROW(parseJson(text), SorelErrorJsonParseError) << text;
    } else {
      EXPECT_EQ(parseJson(text), words) << text;
    }
  }
}

TEST(JsonText, SaysWhatIsWrongAndWhere) {
  const std::pair<std::string, const char*> cases[] = {
      {" ", "unexpected end of string or missing JSON value"},
      {"08", "unexpected text after end of JSON value ('8')"},
      {"-.5", "syntax error at '-.5' in integer"},
      {"1e999", "floating point value out of range at '1e999' (must be representable as double)"},
      {"nul", "syntax error at 'nul', expected JSON value"},
      {"[1 x]", "syntax error in array: expected , or ] after value at 'x]'"},
      {"{'a':1}", "unexpected char in object at ''a':1}', expected member name"},
      {"{a 1}", "syntax error in object: expected colon after member name at '1}'"},
      {"'a", "syntax error in string: missing closing quote (unexpected end of string)"},
      {std::string(100000, '['), "JSON value is nested too deeply"},
  };
  for (const auto& [text, complaint] : cases) EXPECT_EQ(complaintOf(text), complaint);
  std::string deep;
  for (int i = 0; i < 100000; ++i) deep += "{a:";
  EXPECT_EQ(complaintOf(deep), "JSON value is nested too deeply");
}

TEST(JsonText, PrintsEveryFormat) {
  Words request =
      makeRequest("instance_ping", 0, {{"big", uint64_t{1} << 32}, {"low", INT32_MIN}}, false, 16);
  EXPECT_EQ(printJson(request, JsonFormat::Compact),
            R"({"jsonrpc":"2.0","id":16,"method":"instance_ping","params":{"instId":0,"big":4294967296,)"
            R"("low":-2147483648}})");
  EXPECT_EQ(
      printJson(request, JsonFormat::SplitNumbers),
      R"({"jsonrpc":"2.0","id":16,"method":"instance_ping","params":{"instId":0,)"
      R"("big":{"__SorelU64H":1,"__Sorel64L":0},"low":{"__SorelS64H":4294967295,"__Sorel64L":2147483648}}})");
  EXPECT_EQ(printJson(request, JsonFormat::Log),
            R"({jsonrpc:"2.0", id:16 /*0x10u*/, method:"instance_ping", params:{instId:0, )"
            R"(big:4294967296 /*0x100000000u*/, low:-2147483648 /*0xffffffff80000000*/}})");
  EXPECT_EQ(
      printJson(makeErrorResponse(5, -176, "x", 7), JsonFormat::Dump),
      "{\n    jsonrpc: \"2.0\",\n    id: 5,\n    error: {\n        code: -176 /*E_u64json_encoding_error*/,\n"
      "        message: \"x\",\n        data: 7\n    }\n}");
  EXPECT_EQ(printJson(parseJson("{a:[],b:{}}"), JsonFormat::Indented),
            "{\n    \"a\": [\n    ],\n    \"b\": {\n    }\n}");
  EXPECT_EQ(printJson(parseJson("[0.1,3.14159265,1e20,null,true]"), JsonFormat::Compact),
            "[0.1,3.14159265,1e+20,null,true]");
  EXPECT_EQ(jsonQuote("\"\\\n\v\xE2\x82"), R"("\"\\\n\u000b\u00e2\u0082")");
  const std::string text = "\"Gr\u00f6\u00dfe \u20ac \U0001F600\"";
  EXPECT_EQ(printJson(parseJson(text), JsonFormat::Compact), text);
  EXPECT_EQ(parseJson(R"("Gr\u00f6\u00dfe \u20ac \ud83d\ude00")"), parseJson(text));
  EXPECT_EQ(parseJson(R"("\ud83d\u20ac")"), parseJson("\"\uFFFD\u20ac\""));
  EXPECT_EQ(printJson(SorelValue(std::vector<double>{1 / 0.0}).words(), JsonFormat::Compact), "[null]");
}

TEST(JsonText, RecognisesMessages) {
  EXPECT_EQ(
      parseJsonRpc(R"({"jsonrpc":"2.0","method":"instance_getProperties","params":{"instId":5},"id":7})"),
      makeRequest("instance_getProperties", 5, {{"instId", 5u}}, false, 7));
  EXPECT_EQ(parseJsonRpc(R"({"jsonrpc":"2.0","method":"x"})"), makeRequest("x", 0, {}, true));
  EXPECT_EQ(Message(parseJsonRpc(R"({"jsonrpc":"2.0","method":"x","params":{"instId":null},"id":7})")).instId,
            kNone);
  EXPECT_EQ(parseJsonRpc(R"({"jsonrpc":"2.0","id":{"__SorelU64H":1,"__Sorel64L":3},"result":true})"),
            makeResponse(0x100000003, true));
  EXPECT_EQ(parseJsonRpc(R"({"jsonrpc":"2.0","id":1,"error":{"code":-32601,"message":"x"}})"),
            makeErrorResponse(1, -32601, "x"));
  for (const char* text : {R"({"jsonrpc":"1.0","method":"x"})", R"({"method":"x"})",
                           R"({"jsonrpc":"2.0","id":1})", R"({"jsonrpc":"2.0","method":"x","foo":1})",
                           R"({"jsonrpc":"2.0","method":"x","id":"1"})", R"({"jsonrpc":"2.0","result":1})"}) {
    EXPECT_EQ(parseJsonRpc(text)[0] >> 60, 0xB) << text;
  }
}

TEST(JsonText, SurvivesDamagedText) {
  const std::string sample =
      R"({"jsonrpc":"2.0","id":1,"method":"m","params":{"a":[1,2],"b":[1,"x\u00e9",{"c":-1.5e3}],"d":null}})";
  std::mt19937 random(1);
  for (int round = 0; round < 100000; ++round) {
    std::string text = sample;
    for (int i = 0; i < 1 + round % 4; ++i)
      text[random() % text.size()] = "\"'[]{},:\\u0x.e-\0\xFF 9"[random() % 19];
    text.resize(random() % (text.size() + 1));
    try {
      checkWords(parseJsonRpc(text));
    } catch (const SorelErrorUnknownMember&) {
    } catch (const SorelErrorTypeMismatch&) {
    } catch (const SorelErrorJsonParseError&) {
    }
  }
}

}  // namespace
}  // namespace sorel
