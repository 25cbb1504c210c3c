// The alignment of memory pages on the host that QUARNEL_BUS_SLAVE_UNALIGNED asks for, in percent.
#pragma once

#include <iosfwd>
#include <string_view>

namespace tq {

struct StorageAlignment {
  int hostPage = 100;
  int oneKiB = 0;

  /// Prints what it has read. An invalid text aborts the program.
  static StorageAlignment parse(std::string_view text, std::ostream& out, std::ostream& errors);
};

/// Reads the variable and prints its settings, once per process. They have no other effect.
void reportStorageAlignment();

}  // namespace tq
