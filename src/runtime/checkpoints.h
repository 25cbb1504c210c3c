// Saves the state of the whole simulation into a directory, and restores it.
#pragma once

#include <memory>
#include <string>

#include "components/checkpoint.h"
#include "runtime/run_settings.h"
#include "time/scheduler.h"

namespace scx {

class DebugTargets;

/// The engine's own part of a checkpoint: the scheduler's settings. Restoring them doesn't change those that
/// the user has given. Simulated time is saved only for information: every run starts at 0.
std::unique_ptr<cp::Checkpoint> makeEngineCheckpoint(
    kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler, const RunSettings& settings);

/// Saves the state of every instance that has some, then that of the engine. Reports each one that fails, and
/// continues with the others. An earlier checkpoint is replaced only if all have succeeded.
void saveCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory);
/// Restores them in the same order. Returns false if one has failed.
bool restoreCheckpoint(const DebugTargets& targets, cp::Checkpoint& engine, const std::string& directory);

}  // namespace scx
