// Saves the state of the whole simulation into a directory, and restores it.
#pragma once

#include <memory>
#include <string>

#include "components/checkpoint.h"
#include "runtime/run_settings.h"
#include "time/scheduler.h"

namespace scx {

class DebugTargets;

/// What the engine itself keeps: the scheduler's settings, unless the user gives others. Simulated time is
/// only noted down, it always starts at 0.
std::unique_ptr<cp::Checkpoint> makeEngineCheckpoint(
    kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler, const RunSettings& settings);

/// Both go through the instances that keep something, then the engine. One that fails is reported as an
/// error, and the others follow. A former checkpoint stays until a new one is whole.
void saveCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory);
/// False when one has failed.
bool restoreCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory);

}  // namespace scx
