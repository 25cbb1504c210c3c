// What the component adapter publishes of each component, with one function for each part.
#pragma once

#include <span>

#include "components/core_control.h"
#include "components/view/interface.h"
#include "debug/sorel/services/breakpoints.h"
#include "time/scheduler.h"
#include "trace/component_trace.h"

namespace sorel {

using Scheduler = kt::v1_scheduler::SchedulerInterfaceForComponents;

/// Where a component's program currently is.
ProgramPlace placeOf(eslapi::KUMO& target, const Scheduler& scheduler,
                     std::span<const eslapi::KUMOMemSpaceDesc_t> spaces);

void publishRegisters(eslapi::KUMO& target, SorelInstance& instance);
/// For components that run software.
void publishInstructionCounter(eslapi::KUMO& target, SorelInstance& instance);
void publishParameters(eslapi::KUMO& target, SorelInstance& instance);
void publishMemorySpaces(eslapi::KUMO& target, SorelInstance& instance);
/// For components that have breakpoints.
void publishBreakpoints(eslapi::KUMO& target, const Scheduler& scheduler, SorelInstance& instance);
void publishTraceSources(kt::ComponentTrace& trace, const Scheduler& scheduler, SorelInstance& instance);

/// For components with a CoreControl. Calls all of the functions below.
void publishCore(eslapi::KUMO& target, const Scheduler& scheduler, SorelInstance& instance);
void publishImages(kt::CoreControl& core, SorelInstance& instance);
void publishDisassembler(eslapi::KUMO& target, kt::CoreControl& core, SorelInstance& instance);
void publishExecution(kt::CoreControl& core, SorelInstance& instance);
void publishInterrupts(kt::CoreControl& core, SorelInstance& instance);
void publishTranslations(eslapi::KUMO& target, kt::CoreControl& core, SorelInstance& instance);

}  // namespace sorel
