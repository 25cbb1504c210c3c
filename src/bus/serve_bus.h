// How a component serves a bus port, whichever of the port's behaviours an access comes by.
#pragma once

#include "bus/channel.h"
#include "bus/ports.h"

namespace tq {

/// Serves "read", "write", "debugRead" and "debugWrite", for callers without a generator, by the port's own
/// "doReadAccess" and "doWriteAccess".
void serveWholeTransactions(Bus& port);

template <class Access, class Component>
Tx_Result serveAccess(Component& component, DownstreamRequest<Access>& request) {
  constexpr uint32_t kMostHops = 100;  // a bus that leads back to itself has no end
  if (++request.hops > kMostHops) [[unlikely]] {
    request.channel->reusable = false;
    return request.record->finish(Tx_Result::SLVERR);
  }
  if (Access::isRead && request.record->isProbe()) [[unlikely]] {
    component.answerProbe();
    return Tx_Result::OK;
  }
  return component.access(request);
}

/// Every access through the port goes to the component's `access(DownstreamRequest<Access>&)`. The component
/// is a `BusNode`.
template <class Component>
void serveBus(Bus& port, Component& component) {
  port.doReadAccess.addBinding(
      [&component](DownstreamRequest<AccessRead>* request) { return serveAccess(component, *request); });
  port.doWriteAccess.addBinding(
      [&component](DownstreamRequest<AccessWrite>* request) { return serveAccess(component, *request); });
  serveWholeTransactions(port);
}

}  // namespace tq
