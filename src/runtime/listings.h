// Listings of the platform, printed instead of running it. Scripts read them, so their layout is fixed.
#pragma once

#include <ostream>

#include "runtime/debug_targets.h"

namespace scx {

void listInstances(const DebugTargets& targets, std::ostream& out);
void listMemory(const DebugTargets& targets, std::ostream& out);
/// With `check`, also reads each record on its own, and reports any that differs from the whole list.
void listRegisters(const DebugTargets& targets, bool check, std::ostream& out);

}  // namespace scx
