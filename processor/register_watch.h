// Follows what instructions do to registers, for as long as somebody listens.
#pragma once

#include <vector>

#include "components/core_control.h"
#include "core.h"

namespace pexim {

/// What registers are called in the debug view: x0 to x31, the program counter, and the control registers in
/// the order of their table.
enum RegisterNumber : uint32_t { kFirstGeneral = 1, kProgramCounter = 33, kFirstControl = 34 };

/// Runs one instruction as Core::step() does, and puts down which registers it has read and changed. They are
/// those that it names, and for each trap or interrupt, those that tell the handler about it.
Stop stepAndWatch(Core& core, std::vector<kt::CoreRegisterAccess>& accesses);

}  // namespace pexim
