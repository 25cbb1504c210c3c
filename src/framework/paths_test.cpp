#include "framework/paths.h"

#include <gtest/gtest.h>

#include <fstream>

namespace kt {
namespace {

TEST(Paths, CreatesMissingParents) {
  const auto root = std::filesystem::temp_directory_path() / ("paths_test" + std::to_string(getpid()));
  EXPECT_EQ(createDirectories(root / "a/../b/c"), root / "b/c");
  EXPECT_EQ(createDirectories(root / "b/c"), root / "b/c");
  std::ofstream(root / "file");
  EXPECT_EQ(createDirectories(root / "file/d"), "");
  EXPECT_EQ(createDirectories("relative"), "");
  std::filesystem::remove_all(root);
}

}  // namespace
}  // namespace kt
