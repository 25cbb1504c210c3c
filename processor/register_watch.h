// Records what instructions do to registers, while somebody listens.
#pragma once

#include <vector>

#include "components/core_control.h"
#include "core.h"

namespace pexim {

/// The numbers of the registers in the debug view: x0 to x31, the program counter, and the control registers
/// in the order of their table.
enum RegisterNumber : uint32_t { kFirstGeneral = 1, kProgramCounter = 33, kFirstControl = 34 };

/// Runs one instruction or enters the handler of an interrupt, and records which registers were read and
/// changed: those that the instruction names, and those that describe a trap or interrupt to its handler.
Stop stepAndWatch(Core& core, std::vector<kt::CoreRegisterAccess>& accesses);
/// Enters the handler of an interrupt that is due, and records the same.
void takeInterruptAndWatch(Core& core, std::vector<kt::CoreRegisterAccess>& accesses);

}  // namespace pexim
