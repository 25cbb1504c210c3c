// The words at the end of a device's registers that tell software which device it is.
#pragma once

#include <cstdint>
#include <vector>

#include "components/component_type.h"

/// `part` is the low byte of the device's number, `revision` the word at 0xFE8.
inline std::vector<kt::Register> identification(uint32_t part, uint32_t revision = 0x1B) {
  return {{0xFD0, "", kt::constant(0x04), ""}, {0xFE0, "", kt::constant(part), ""},
          {0xFE4, "", kt::constant(0xB8), ""}, {0xFE8, "", kt::constant(revision), ""},
          {0xFF0, "", kt::constant(0x0D), ""}, {0xFF4, "", kt::constant(0xF0), ""},
          {0xFF8, "", kt::constant(0x05), ""}, {0xFFC, "", kt::constant(0xB1), ""}};
}
