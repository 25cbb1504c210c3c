// How a component serves a bus port, whichever behaviour of the port is called.
#pragma once

#include "bus/channel.h"
#include "bus/ports.h"

namespace tq {

/// Implements "read", "write", "debugRead" and "debugWrite", for callers without a generator, with the port's
/// own "doReadAccess" and "doWriteAccess".
void serveWholeTransactions(Bus& port);

template <class Access, class Component>
Tx_Result serveAccess(Component& component, DownstreamRequest<Access>& request) {
  constexpr uint32_t kMaxHops = 100;  // in case the bus leads back to itself
  if (++request.hops > kMaxHops) [[unlikely]] {
    request.channel->reusable = false;
    return request.record->finish(Tx_Result::SLVERR);
  }
  if (Access::isRead && request.record->isProbe()) [[unlikely]] {
    component.answerProbe();
    return Tx_Result::OK;
  }
  return component.access(request);
}

/// Sends every access through the port to the component's `access(DownstreamRequest<Access>&)`, and every
/// probe to its `answerProbe()`.
template <class Component>
void serveBus(Bus& port, Component& component) {
  port.doReadAccess.addBinding(
      [&component](DownstreamRequest<AccessRead>* request) { return serveAccess(component, *request); });
  port.doWriteAccess.addBinding(
      [&component](DownstreamRequest<AccessWrite>* request) { return serveAccess(component, *request); });
  serveWholeTransactions(port);
}

}  // namespace tq
