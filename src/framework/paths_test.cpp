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

}  // namespace
}  // namespace kt
