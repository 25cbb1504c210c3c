#include "peripherals/uart/serial_script.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <utility>

#include "foundations/test_folder.h"

namespace {

/// Returns what the script types, and the outputs in brackets. Each is printed when the script stops typing.
std::string dialogue(const std::string& script, const std::vector<std::string>& outputs = {},
                     const std::string& escapeSequence = "##") {
  const kt::TestFolder folder;
  const std::string path = folder / "script";
  std::ofstream(path, std::ios::binary) << script;
  SerialScript typist;
  EXPECT_TRUE(typist.open(path, escapeSequence));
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

TEST(SerialScript, TypesTheFileAndWaitsForPrompts) {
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
      {"\xEF\xBB\xBF##WaitForPrompt $\na\n", "[$]a\n", {"$"}},
      {"\xEF\xBB\xBF#a\n", "\xEF\xBB\xBF#a\n"},
      {"a\n## WaitForPrompt$\nb\n##WaitForPrompt #\nc", "a\n[$]b\n[#]c", {"$", "#"}},
      {"##WaitForPrompt $", "[-][$]", {"-", "$"}},
      {"##WaitForPrompt\n##other\n", "##WaitForPrompt\n##other\n"},
      {"WaitForPrompt $\nb", "[$]b", {"$"}, ""},
      {"##WaitForPrompt ab\nx", "[aab][ab]x", {"aab", "ab"}},
      {"##WaitForPrompt " + longPrompt + "\nx", "[" + longPrompt + "]x", {longPrompt}},
  };
  for (const auto& c : cases) EXPECT_EQ(dialogue(c.script, c.outputs, c.escapeSequence), c.expected);
}

TEST(SerialScript, TypesWhatComesThroughAPipe) {
  const kt::TestFolder folder;
  const std::string path = folder / "pipe";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  SerialScript typist;
  ASSERT_TRUE(typist.open(path, "##"));
  std::string typed;
  auto type = [&] {
    while (auto character = typist.read()) typed += static_cast<char>(*character);
    return std::exchange(typed, "");
  };
  EXPECT_EQ(type(), "");
  EXPECT_TRUE(typist.isActive()) << "somebody may still open it";
  std::ofstream writer(path);
  auto send = [&](const char* text) { writer << text << std::flush; };
  send("a#\n#");
  EXPECT_EQ(type(), "a#\n") << "this may be the start of a command";
  send("#WaitForPro");
  EXPECT_EQ(type(), "");
  send("mpt $\n");
  EXPECT_EQ(type(), "");
  typist.watch('$');
  EXPECT_EQ(type(), "");
  send("\n  b");
  EXPECT_TRUE(typist.open(path, "##")) << "it continues after a reset";
  EXPECT_EQ(type(), "b");
  writer.close();
  EXPECT_EQ(type(), "");
  EXPECT_FALSE(typist.isActive());
}

TEST(SerialScript, TypesStandardInputThatCantBeOpenedAgain) {
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  const kt::FileDescriptor input(ends[0]), writer(ends[1]), before(dup(STDIN_FILENO));
  dup2(input.get(), STDIN_FILENO);
  SerialScript typist;
  EXPECT_TRUE(typist.open("/dev/stdin", "##"));
  dup2(before.get(), STDIN_FILENO);
  EXPECT_FALSE(typist.read());
  ASSERT_EQ(write(writer.get(), "a", 1), 1);
  EXPECT_EQ(typist.read(), 'a');
}

TEST(SerialScript, CtrlDDoesNotEndATerminal) {
  int user, terminal;
  char name[100];
  ASSERT_EQ(openpty(&user, &terminal, name, nullptr, nullptr), 0);
  SerialScript typist;
  ASSERT_TRUE(typist.open(name, "##"));
  ASSERT_EQ(write(user, "\4a\n", 3), 3);
  std::optional<uint8_t> typed;
  while (typist.isActive() && !typed) typed = typist.read();
  EXPECT_EQ(typed, 'a');
  close(terminal);
  close(user);
}

TEST(SerialScript, SaysWhenThereIsNoFile) {
  SerialScript typist;
  EXPECT_FALSE(typist.open("/nowhere/script", "##"));
  EXPECT_FALSE(typist.open("/", "##"));
  EXPECT_FALSE(typist.isActive());
}

}  // namespace
