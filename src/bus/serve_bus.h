// How a component serves a bus port, whichever of the port's behaviours an access comes by.
#pragma once

#include "bus/channel.h"
#include "bus/ports.h"

namespace tq {

/// Serves "read", "write", "debugRead" and "debugWrite", for callers without a generator, by the port's own
/// "doReadAccess" and "doWriteAccess".
void serveWholeTransactions(Bus& port);

/// Every access through the port goes to the component's `access(DownstreamRequest<Access>&)`.
template <class Component>
void serveBus(Bus& port, Component& component) {
  port.doReadAccess.addBinding(
      [&component](DownstreamRequest<AccessRead>* request) { return component.access(*request); });
  port.doWriteAccess.addBinding(
      [&component](DownstreamRequest<AccessWrite>* request) { return component.access(*request); });
  serveWholeTransactions(port);
}

}  // namespace tq
