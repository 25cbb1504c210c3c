// What the command line asks of processors without a debugger: breakpoints, start addresses and memory dumps.
#pragma once

#include <optional>

#include "runtime/debug_targets.h"
#include "runtime/run_settings.h"

namespace scx {

// What goes wrong is reported as an error; the other requests are carried out all the same.
void setBreakpoints(const DebugTargets& targets, const std::vector<RunSettings::Breakpoint>& breakpoints);
void setStartAddresses(const DebugTargets& targets, const std::vector<RunSettings::StartAddress>& addresses);
void writeMemoryDumps(const DebugTargets& targets, const std::vector<RunSettings::MemoryDump>& dumps);

/// The address of the breakpoint that a processor stands at, if it does.
std::optional<uint64_t> findReachedBreakpoint(const DebugTargets& targets,
                                              const std::vector<RunSettings::Breakpoint>& breakpoints);

/// Lets the processor run for so many cycles; false, with a message, when it can't.
bool stepCycles(const DebugTargets& targets, uint64_t cycles);
/// The cycles that the processor has done; nothing when it doesn't count them.
std::optional<uint64_t> countCycles(const DebugTargets& targets);

}  // namespace scx
