// Settings of the process that every library in it can read.
#pragma once

#include <cstdint>

namespace kt {

struct GlobalData {
  uint32_t optLevel = 1;  // 0: the processor model doesn't translate its target's code to the host's
};

GlobalData& getGlobalData();

}  // namespace kt
