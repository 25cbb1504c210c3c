// The calls of debuggers that work with the simulation as a whole. On the channel of a single target, these
// calls find no simulation.
#include "components/view/simulation.h"

#include "debug/kumo/broker.h"
#include "debug/kumo/calls.h"
#include "debug/kumo/target_server.h"

namespace kumo {

using namespace eslapi;

namespace {

Broker::Subscription readSubscription(Call& call) {
  Broker::Subscription subscription{call.in.address(), call.in.address()};
  for (bool& event : subscription.events) event = call.in.get<bool>();
  return subscription;
}

void shutDown(Call& call) {
  call.isAnswered = false;
  const bool shutdown = call.in.get();
  if (call.server.servesSimulation()) call.server.broker.release(call.channel, shutdown);
}

/// There is only one simulation, so the number that the debugger gives is ignored.
void selectSimulation(Call& call) {
  call.in.get();
  const Broker::Subscription subscription = readSubscription(call);
  call.out.address(call.server.servesSimulation() ? call.server.broker.select(call.channel, subscription)
                                                  : 0);
}

void getTargetInfos(Call& call) {
  call.in.address();
  const uint32_t start = call.in.get(), desired = call.in.get();
  KUMOSimulation* const simulation =
      call.server.servesSimulation() ? call.server.broker.simulation() : nullptr;
  putList<KUMOTargetInfo_t, StatusFirst>(
      call, desired, [&](uint32_t from, uint32_t count, uint32_t* actual, KUMOTargetInfo_t* infos) {
        if (!simulation) return KUMO_STATUS_GeneralError;
        return simulation->GetTargetInfos(start + from, count, infos, actual);
      });
}

void releaseSimulation(Call& call) {
  call.isAnswered = false;
  if (call.server.servesSimulation()) call.server.broker.unsubscribe(call.channel);
}

/// There are no factories, so no handle is valid.
void getFactoryParameters(Call& call) { call.out.put(KUMO_STATUS_GeneralError).put(uint32_t{0}); }

/// Gives debuggers the existing simulation instead of a new one.
void instantiate(Call& call) {
  call.in.address();
  KUMOParameterValue_t value;
  do {
    value.parameterID = kNone;
    if (call.in.version() >= kVersion6) value = call.in.get<KUMOParameterValue_t>();
  } while (value.parameterID != kNone);
  const Broker::Subscription subscription = readSubscription(call);
  if (call.server.servesSimulation()) call.server.broker.subscribe(call.channel, subscription);
  call.out.address(call.server.servesSimulation() ? call.server.broker.handle() : 0);
}

constexpr CallRow kCalls[] = {
    {160, "KMQ_XFACE_CONNECT"},
    {161, "KUMO_SHUTDOWN", shutDown},
    {162, "KUMOBroker_GetSimulationInfos"},
    {163, "KUMOBroker_SelectSimulation", selectSimulation},
    {164, "KUMOSimulation_GetTargetInfos", getTargetInfos},
    {165, "KUMOSimulation_Release", releaseSimulation},
    {166, "KUMOErrorCallback_Error"},
    {167, "KUMOSimulationCallback_simMessage"},
    {168, "KUMOSimulationCallback_simShutdown"},
    {169, "KUMOSimulationCallback_simKilled"},
    {170, "KUMOSimulationFactory_GetParameterInfos", getFactoryParameters},
    {171, "KUMOSimulationFactory_Instantiate", instantiate},
};

}  // namespace

std::span<const CallRow> simulationCalls() { return kCalls; }

}  // namespace kumo
