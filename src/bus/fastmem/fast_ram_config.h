// Which file configures the fast memory, if any: QUARNEL_FASTRAM says so, and --fast-ram before it.
#pragma once

#include <string>

namespace FastRAM {

struct FastRAMConfig {
  std::string path;
  bool enabled = false;

  /// What the environment selects: a truth word, or the name of a file.
  static FastRAMConfig fromEnvironment();
};

/// The process's configuration.
FastRAMConfig& getConfig();
void setConfigFile(const std::string& path);

}  // namespace FastRAM
