#include "debug/sorel/services/simulation.h"

#include <utility>

#include "foundations/text.h"

namespace sorel {

namespace {

struct Phase {
  const char* name;
  const char* description;
};
constexpr Phase kPhases[] =
    {
        {"INITIAL_PLUGIN_LOADING_COMPLETE",
         "Called just after all plugins have been loaded on simulator start up. This is the first place where plugins can discover the presence of other plugin instances. Not that plugins can be loaded and unloaded dynamically any time later. This callback is only called once after initial plugin loaded completed."},
        {"INSTANTIATE_ENTER",
         "Called before SOREL_SIM_PHASE_INSTANTIATE. No component instances are created yet at this time."},
        {"INSTANTIATE",
         "Called as part of the system instantiation phase. This is where are component instances are created. Other components may or may not have been instantiated during this phase. Plugins can use this step to emulate instantiating themselves at the same point in time as components."},
        {"INSTANTIATE_LEAVE",
         "Called just after SOREL_SIM_PHASE_INSTANTIATE. Called just after all components instances have been instantiated. All component instances are usually connected, but they are not yet initialized."},
        {"INIT_ENTER",
         "Called just before SOREL_SIM_PHASE_INIT. Called before init() of all components. Connections to other components are already established, but other components are not yet initialized."},
        {"INIT",
         "Called as part of the init() phase of the initialization of all components. A component would typically initialize itself here. Other components may or may not be initialized yet (in the sense of init())."},
        {"INIT_LEAVE",
         "Called just after SOREL_SIM_PHASE_INIT. Called after init() of all components. Other components are already initialized (in the sense of init()). This is the earliest point in time where all event sources of all components can be discovered."},
        {"BEFORE_END_OF_ELABORATION",
         "Called just after SOREL_SIM_PHASE_INIT_LEAVE. In SystemC contexts this is always called in before_end_of_elaboration(). This is also called in non-SystemC contexts."},
        {"END_OF_ELABORATION",
         "Called just after SOREL_SIM_PHASE_BEFORE_END_OF_ELABORATION. In SystemC contexts this is always called in end_of_elaboration(). This is also called in non-SystemC contexts."},
        {"INITIAL_RESET_ENTER", "Called just before SOREL_SIM_INITIAL_PHASE_RESET."},
        {"INITIAL_RESET",
         "Called as part of the the very first reset() phase of components. This is just called once after init()."},
        {"INITIAL_RESET_LEAVE", "Called just after SOREL_SIM_PHASE_INITIAL_RESET."},
        {"START_OF_SIMULATION",
         "Called just after SOREL_SIM_PHASE_INITIAL_RESET_LEAVE. In SystemC contexts this is always called in start_of_simulation(). This is also called in non-SystemC contexts."},
        {"RESET_ENTER", "Called just before SOREL_SIM_PHASE_RESET."},
        {"RESET",
         "Called as part of the reset() phase of components. This is called for every simulation reset (not hardware reset), except for the very first one (see SOREL_SIM_PHASE_INITIAL_RESET for the first invocation of reset() after init()). To get the semantics of component reset() SOREL_SIM_PHASE_INITIAL_RESET and SOREL_SIM_PHASE_RESET must be combined."},
        {"RESET_LEAVE", "Called just after SOREL_SIM_PHASE_RESET."},
        {"END_OF_SIMULATION",
         "Called just before SOREL_SIM_PHASE_TERMINATE_ENTER. In SystemC contexts this is always called in end_of_simulation(). This is also called in non-SystemC contexts."},
        {"TERMINATE_ENTER", "Called just before SOREL_SIM_PHASE_TERMINATE. This is the last chance to access components before the terminate() phase is called on components. This is generally the last chance to access components in a safe way."},
        {"TERMINATE", "Called as part of the terminate() phase of components."},
        {"TERMINATE_LEAVE",
         "Called just after SOREL_SIM_PHASE_LEAVE. As components may already have freed their resources it is not safe to access other components from this callback."},
};

}  // namespace

template <class Handler>
void GlobalFunctions::offer(const std::string& name, Handler handler) {
  instance_.registerFunction(name, std::move(handler));
  instance_.call(0, "instance_registerProxyFunction", {{"name", name}});
}

void GlobalFunctions::withdraw(const std::string& name) {
  instance_.call(0, "instance_unregisterProxyFunction", {{"name", name}});
  instance_.unregisterFunction(name);
}

// --- Time ---

SorelInstanceSimulationTime::SorelInstanceSimulationTime(SorelInstance& instance)
    : SorelAddOn(instance),
      event_(instance.get<SorelInstanceEvent>().addEventSource(
          {.name = "SOREL_SIMULATION_TIME_EVENT",
           .description = "This event is emitted whenever the simulation time starts or stops progressing.",
           .fieldInfos = {
               {"TICKS", "uint", 8, "Current simulation time in ticks. One tick is 1/TICK_HZ seconds long."},
               {"TICK_HZ", "uint", 8, "Time resolution of the TICKS value in Hz."},
               {"RUNNING", "bool", 1, "True if the simulation is now running, else False (stopped)."},
               {"REASON",
                "uint",
                8,
                "Reason why simulation time stopped. Optional: Only present when stopped (RUNNING=False).",
                {{0u, "UNKNOWN"}, {1u, "STOP"}, {2u, "BREAKPOINT"}, {3u, "EVENT_COUNTER_OVERFLOW"}}},
               {"INST_ID", "uint", 8,
                "The instance id which originally caused the simulation time event. Optional."}}})) {
  GlobalFunctions functions(instance);
  functions.offer("simulationTime_run", [this](auto&) { perform("Failed to run simulation time", run); });
  functions.offer("simulationTime_stop", [this](auto&) { perform("Failed to stop simulation time", stop); });
  functions.offer("simulationTime_get", [this](auto&) {
    SimulationTimeObject time;
    perform("Failed to get simulation time", get, time);
    return SorelValue(time);
  });
}

void SorelInstanceSimulationTime::notifySimulationTimeEvent(Reason reason) {
  if (!event_.hasStreams()) return;
  SimulationTimeObject time{0, 0, false};
  if (get) get(time);
  Members fields{{"TICKS", time.ticks}, {"TICK_HZ", time.tickHz}, {"RUNNING", time.running}};
  if (!time.running && reason != Unknown) fields.emplace_back("REASON", uint64_t{reason});
  event_.fire(time.ticks, kNone, fields);
}

// --- Simulation ---

SorelInstanceSimulation::SorelInstanceSimulation(SorelInstance& instance)
    : SorelAddOn(instance), functions_(instance) {
  auto& events = instance.get<SorelInstanceEvent>();
  for (const Phase& phase : kPhases) {
    phases_.push_back(&events.addEventSource(
        {.name = std::string("SOREL_SIM_PHASE_") + phase.name, .description = phase.description}));
  }
  functions_.offer("simulation_getInstantiationParameterInfo",
                   [this](auto& request) { return listParameters(request); });
  functions_.offer("simulation_setInstantiationParameterValues",
                   [this](auto& request) { setParameters(request); });
  functions_.offer("simulation_instantiate", [](auto&) {  // the engine does this by itself
    return SorelValue(Members{{"success", false}, {"errors", std::vector<SorelValue>()}});
  });
  functions_.offer("simulation_requestShutdown",
                   [this](auto&) { perform("Failed to request shutdown.", requestShutdown); });
  functions_.offer("simulation_waitForInstantiation", [this](auto& request) -> SorelInstance::Answer {
    if (instantiated_) return SorelValue();
    if (request.requestId != 0) waiting_.push_back(request.requestId);
    return std::nullopt;
  });
}

SorelValue SorelInstanceSimulation::listParameters(const SorelIncomingRequest& request) {
  const auto prefix = request.getArg("prefix", std::string());
  if (!parameters_) {
    parameters_ =
        getInstantiationParameterInfo ? getInstantiationParameterInfo() : std::vector<ResourceInfo>();
  }
  std::vector<ResourceInfo> chosen;
  for (const ResourceInfo& parameter : *parameters_) {
    if (kt::isSameOrChildName(parameter.name, prefix)) chosen.push_back(parameter);
  }
  return chosen;
}

void SorelInstanceSimulation::setParameters(const SorelIncomingRequest& request) {
  std::optional<SorelErrorException> firstFailure;
  for (const auto& value : request.getArg<std::vector<InstantiationParameterValue>>("data")) {
    const int32_t code =
        setInstantiationParameterValue ? setInstantiationParameterValue(value) : E_not_implemented;
    if (code == E_ok || firstFailure) continue;
    firstFailure.emplace(code, "Failed to set an instantiation parameter.");
    firstFailure->setName(value.name);
  }
  if (firstFailure) throw *firstFailure;
}

void SorelInstanceSimulation::enterInstantiatedState() {
  for (const char* name : {"simulation_getInstantiationParameterInfo",
                           "simulation_setInstantiationParameterValues", "simulation_instantiate"}) {
    functions_.withdraw(name);
  }
  parameters_.reset();
  functions_.offer("simulation_reset", [this](auto& request) {
    perform("Failed to reset simulation.", reset, request.getArg("allowPartialReset", false));
  });
}

void SorelInstanceSimulation::notifySimPhase(uint64_t time, uint32_t phase) {
  if (phase >= phases_.size()) throw SorelInternalError("Invalid simulation phase");
  phases_[phase]->fire(time, kNone, {});
  if (phase != kInitialResetLeave) return;
  instantiated_ = true;
  for (const uint64_t requestId : std::exchange(waiting_, {})) instance_.respond(requestId, {});
}

// --- Checkpoints ---

SorelInstanceCheckpoint::SorelInstanceCheckpoint(SorelInstance& instance) : SorelAddOn(instance) {
  instance.registerFunction("checkpoint_save", [this](auto& request) {
    perform("Failed to save checkpoint", save, request.template getArg<std::string>("checkpointDir"));
  });
  instance.registerFunction("checkpoint_restore", [this](auto& request) {
    perform("Failed to restore checkpoint", restore, request.template getArg<std::string>("checkpointDir"));
  });
}

}  // namespace sorel
