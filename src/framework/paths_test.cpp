#include "framework/paths.h"

#include <gtest/gtest.h>

#include <fstream>

#include "framework/test_folder.h"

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

TEST(Paths, OpenTextsBehindTheirByteOrderMark) {
  const TestFolder folder;
  for (const std::string text : {"line", "\xEF\xBB\xBFline"}) {
    std::ofstream(folder / "text") << text;
    std::string line;
    std::getline(openText(folder / "text"), line);
    EXPECT_EQ(line, "line");
  }
  EXPECT_FALSE(openText(folder / "missing"));
}

}  // namespace
}  // namespace kt
