// A folder for the files of one test. Tests that run at the same time never share one.
#pragma once

#include <fstream>
#include <iterator>
#include <string>

#include "foundations/temporary_folder.h"

namespace kt {

struct TestFolder : TemporaryFolder {
  TestFolder() : TemporaryFolder(std::filesystem::temp_directory_path() / "kalu2_test_") {}
};

inline std::string contentsOf(const std::filesystem::path& file) {
  std::ifstream in(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}

}  // namespace kt
