// How memory pages shall lie in host memory, as QUARNEL_BUS_SLAVE_UNALIGNED says: in percent.
#pragma once

#include <iosfwd>
#include <string_view>

namespace tq {

struct StorageAlignment {
  int hostPage = 100;
  int oneKiB = 0;

  /// Tells what it has read. A text that can't be read ends the program.
  static StorageAlignment parse(std::string_view text, std::ostream& out, std::ostream& errors);
};

/// Reads the environment once for the process. Nothing here depends on it: pages lie where they lie.
void reportStorageAlignment();

}  // namespace tq
