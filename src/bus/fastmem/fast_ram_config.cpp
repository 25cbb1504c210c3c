#include "bus/fastmem/fast_ram_config.h"

#include <cstdlib>

#include "foundations/numbers.h"

namespace FastRAM {

FastRAMConfig FastRAMConfig::fromEnvironment() {
  const char* variable = std::getenv("QUARNEL_FASTRAM");
  const std::string text = variable ? variable : "";
  bool isName = false;
  const bool wanted = kt::stringToBool(text, &isName);
  if (isName) return {text, !text.empty()};
  return wanted ? FastRAMConfig{"FastRAM.cfg", true} : FastRAMConfig{};
}

FastRAMConfig& getConfig() {
  static FastRAMConfig config = FastRAMConfig::fromEnvironment();
  return config;
}

void setConfigFile(const std::string& path) { getConfig() = {path, true}; }

}  // namespace FastRAM
