#include "foundations/installed_libraries.h"

#include <gtest/gtest.h>

#include <fstream>

#include "foundations/test_folder.h"

namespace kt {
namespace {

TEST(InstalledLibraries, AreDescribedByTheirHeaders) {
  for (const char* variable : {"TQLIB_HOME", "SYSTEMC_HOME", "TLM_HOME"}) unsetenv(variable);
  EXPECT_EQ(busLibraryHomeReport(), "$TQLIB_HOME = <not set>");
  EXPECT_EQ(tlmHomeReport(), "<TLM_HOME not set;SYSTEMC_HOME not set>");

  const TestFolder folder;
  const std::string home = folder.path.string();
  for (const char* variable : {"TQLIB_HOME", "SYSTEMC_HOME"}) setenv(variable, home.c_str(), 1);
  const auto write = [&](const std::string& path, const char* text) {
    std::filesystem::create_directories((folder.path / path).parent_path());
    std::ofstream(folder.path / path) << text;
  };
  write("include/tq/TQVersion.h", "#define WROUGHT_TQMODELLIB_VER_STR \"11.14\"\n");
  EXPECT_EQ(busLibraryHomeReport(), "$TQLIB_HOME = " + home + " (Version = 11.14)");
  write("include/sysc/kernel/sc_ver.h", "#define IEEE_1666_SYSTEMC 201101L\n");
  int major = 0, minor = 0;
  EXPECT_EQ(systemcHomeReport(&major, &minor), "$SYSTEMC_HOME = " + home + " (Version = 2.3.0)");
  EXPECT_EQ(std::pair(major, minor), std::pair(2, 3));
  write("include/sysc/kernel/sc_ver.h", "#define SC_VERSION_MAJOR 3\n");
  EXPECT_TRUE(systemcHomeReport().find("<SC_VERSION_MINOR not found in ") != std::string::npos);
  write("include/tlm_core/tlm_2/tlm_version.h",
        "#define TLM_VERSION_MAJOR\t2  // of the standard\n#define TLM_VERSION_MINOR 0\n"
        "#define TLM_VERSION_PATCH 5\n");
  EXPECT_EQ(tlmHomeReport(&major, &minor), "$TLM_HOME = " + home + " (Version = 2.0.5)");
  EXPECT_EQ(std::pair(major, minor), std::pair(2, 0));
  for (const char* variable : {"TQLIB_HOME", "SYSTEMC_HOME"}) unsetenv(variable);
}

}  // namespace
}  // namespace kt
