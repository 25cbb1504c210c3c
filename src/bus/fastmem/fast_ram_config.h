// Which file configures the fast memory, if any: the one from --fast-ram, or else from QUARNEL_FASTRAM.
#pragma once

#include <string>

namespace FastRAM {

struct FastRAMConfig {
  std::string path;
  bool enabled = false;

  /// What QUARNEL_FASTRAM selects. It contains a truth value such as 1, or the name of a file.
  static FastRAMConfig fromEnvironment();
};

/// The process's configuration.
FastRAMConfig& getConfig();
void setConfigFile(const std::string& path);

}  // namespace FastRAM
