// Settings of the process that every library in it can read.
#pragma once

#include <cstdint>

namespace kt {

struct GlobalData {
  uint32_t optLevel = 1;  // how hard a processor model translates its target's code; 0: not at all
};

GlobalData& getGlobalData();

}  // namespace kt
