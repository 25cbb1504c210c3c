// The example of a program that embeds the platform.
#include <gtest/gtest.h>

#include <cstdlib>

#include "foundations/test_folder.h"

namespace {

TEST(LedWatcher, RunsABoardFromAnyFolder) {
  const kt::TestFolder folder;
  const std::string command = "cp bin/led_watcher " + folder.path.string() + " && cd " +
                              folder.path.string() +
                              " && SYSTEMC_DISABLE_COPYRIGHT_MESSAGE=1 LD_LIBRARY_PATH=$OLDPWD/bin"
                              " ./led_watcher \"$OLDPWD/firmware/panel.elf\" >output 2>errors";
  EXPECT_EQ(std::system(command.c_str()), 0);
  const std::string output = kt::contentsOf(folder.path / "output");
  EXPECT_NE(output.find("500 ms: 00\n750 ms: 10\n1 s: 10\n1250 ms: 01\n"), std::string::npos) << output;
  EXPECT_EQ(kt::contentsOf(folder.path / "errors"), "");
}

}  // namespace
