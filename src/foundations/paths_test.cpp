#include "foundations/paths.h"

#include <gtest/gtest.h>

#include <fstream>

#include "foundations/test_folder.h"

namespace kt {
namespace {

TEST(Paths, CreatesMissingParents) {
  const TestFolder folder;
  const std::filesystem::path root = std::filesystem::absolute(folder.path);
  EXPECT_EQ(createDirectories(root / "a/../b/c"), root / "b/c");
  EXPECT_EQ(createDirectories(root / "b/c"), root / "b/c");
  std::ofstream(root / "file");
  EXPECT_EQ(createDirectories(root / "file/d"), "");
  EXPECT_EQ(createDirectories("relative"), "");
}

TEST(Paths, TellAnInstanceFromAFolder) {
  using Parts = std::pair<std::string, std::string>;
  EXPECT_EQ(splitInstance("cpu0=/a=b/c.elf"), Parts("cpu0", "/a=b/c.elf"));
  EXPECT_EQ(splitInstance("/a=b/c.elf"), Parts("", "/a=b/c.elf"));
  EXPECT_EQ(splitInstance("c.elf"), Parts("", "c.elf"));
}

TEST(Paths, OpenTextsThatWindowsHasWritten) {
  using namespace std::string_literals;
  const TestFolder folder;
  for (const std::string& text :
       {"J\xC3\xB6rg\n"s, "\xEF\xBB\xBFJ\xC3\xB6rg\r\n"s, "\xFF\xFEJ\0\xF6\0r\0g\0\r\0\n\0"s}) {
    std::ofstream(folder / "text") << text;
    EXPECT_EQ(openText(folder / "text").str(), "J\xC3\xB6rg\n");
  }
  std::ofstream(folder / "empty");
  EXPECT_TRUE(openText(folder / "empty"));
  EXPECT_FALSE(openText(folder / "missing"));
  EXPECT_FALSE(openText(folder.path));
}

}  // namespace
}  // namespace kt
