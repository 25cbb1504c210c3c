// Descriptions of the platform that replace a run. People and scripts read them: their layout is fixed.
#pragma once

#include <ostream>

#include "runtime/debug_targets.h"

namespace scx {

void listInstances(const DebugTargets& targets, std::ostream& out);
void listMemory(const DebugTargets& targets, std::ostream& out);
/// With `check`, also compares single answers of the debug views with their lists.
void listRegisters(const DebugTargets& targets, bool check, std::ostream& out);

}  // namespace scx
