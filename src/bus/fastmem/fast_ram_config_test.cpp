#include "bus/fastmem/fast_ram_config.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace FastRAM {
namespace {

TEST(FastRAMConfig, ReadsTheEnvironment) {
  const struct {
    const char* value;
    const char* path;
  } cases[] = {
      {"", ""}, {"off", ""}, {"0", ""}, {"ON", "FastRAM.cfg"}, {"1", "FastRAM.cfg"}, {"my.cfg", "my.cfg"}};
  for (const auto& [value, path] : cases) {
    setenv("QUARNEL_FASTRAM", value, 1);
    EXPECT_EQ(FastRAMConfig::fromEnvironment().path, path) << value;
    EXPECT_EQ(FastRAMConfig::fromEnvironment().enabled, *path != 0) << value;
  }
  unsetenv("QUARNEL_FASTRAM");
  EXPECT_FALSE(FastRAMConfig::fromEnvironment().enabled);
}

}  // namespace
}  // namespace FastRAM
