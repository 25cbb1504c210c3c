// A folder for the files of one test. Tests that run side by side never share one.
#pragma once

#include "framework/temporary_folder.h"

namespace kt {

struct TestFolder : TemporaryFolder {
  TestFolder() : TemporaryFolder(std::filesystem::temp_directory_path() / "kalu2_test_") {}
};

}  // namespace kt
