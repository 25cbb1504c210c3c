// Breakpoints, start addresses and memory dumps that the command line requests, without a debugger.
#pragma once

#include <optional>

#include "runtime/debug_targets.h"
#include "runtime/run_settings.h"

namespace scx {

// A request that fails is reported as an error, and the others are still carried out.
void setBreakpoints(const DebugTargets& targets, const std::vector<RunSettings::Breakpoint>& breakpoints);
void setStartAddresses(const DebugTargets& targets, const std::vector<RunSettings::StartAddress>& addresses);
void writeMemoryDumps(const DebugTargets& targets, const std::vector<RunSettings::MemoryDump>& dumps);

/// The address of the breakpoint that a processor has stopped at, if any.
std::optional<uint64_t> findReachedBreakpoint(const DebugTargets& targets,
                                              const std::vector<RunSettings::Breakpoint>& breakpoints);

/// Lets the first processor run for this many cycles. If it can't, prints a message and returns false.
bool stepCycles(const DebugTargets& targets, uint64_t cycles);
/// The number of cycles that the first processor has run. Returns nothing if it doesn't count them.
std::optional<uint64_t> countCycles(const DebugTargets& targets);

}  // namespace scx
