#include "peripherals/uart/serial_script.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

namespace {

/// What the script types, with the target's output between the pieces: each output is printed once the script
/// has fallen silent.
std::string dialogue(const std::string& script, const std::vector<std::string>& outputs = {},
                     const std::string& escapeSequence = "##") {
  const std::string path = testing::TempDir() + "serial_script_test.txt";
  std::ofstream(path, std::ios::binary) << script;
  SerialScript typist;
  EXPECT_TRUE(typist.open(path, escapeSequence));
  std::remove(path.c_str());
  std::string all;
  auto type = [&] {
    while (auto character = typist.read()) all += static_cast<char>(*character);
  };
  type();
  for (const std::string& output : outputs) {
    all += "[" + output + "]";
    for (const char character : output) typist.watch(static_cast<uint8_t>(character));
    type();
  }
  return all + (typist.isActive() ? "..." : "");
}

TEST(SerialScript, typesTheFileAndWaitsForPrompts) {
  const std::string longPrompt(300, 'p');
  const struct {
    std::string script, expected;
    std::vector<std::string> outputs = {};
    std::string escapeSequence = "##";
  } cases[] = {
      {"", ""},
      {"abc\n", "abc\n"},
      {"\n a\rb", "\n a\rb"},
      {"##WaitForPrompt login: \nroot\n", "..."},
      {"##WaitForPrompt login: \nroot\n", "[login:]...", {"login:"}},
      {"##WaitForPrompt login: \r\n\r\n  root\n", "[login: ]root\n", {"login: "}},
      {"a\n## WaitForPrompt$\nb\n##WaitForPrompt #\nc", "a\n[$]b\n[#]c", {"$", "#"}},
      {"##WaitForPrompt $", "[-][$]", {"-", "$"}},
      {"##WaitForPrompt\n##other\n", "##WaitForPrompt\n##other\n"},
      {"WaitForPrompt $\nb", "[$]b", {"$"}, ""},
      {"##WaitForPrompt ab\nx", "[aab][ab]x", {"aab", "ab"}},
      {"##WaitForPrompt " + longPrompt + "\nx", "[" + longPrompt + "]x", {longPrompt}},
  };
  for (const auto& c : cases) EXPECT_EQ(dialogue(c.script, c.outputs, c.escapeSequence), c.expected);
}

TEST(SerialScript, saysWhenThereIsNoFile) {
  SerialScript typist;
  EXPECT_FALSE(typist.open("/nowhere/script", "##"));
  EXPECT_FALSE(typist.open(testing::TempDir(), "##"));
  EXPECT_FALSE(typist.isActive());
}

}  // namespace
