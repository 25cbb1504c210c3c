#include "bus/interconnect/gate.h"

#include "bus/interconnect/bus_mapper.h"

namespace tq {

Gate::Gate(const kt::Creation& creation) : WroughtComponent(creation) {
  mapper_.remap.addBinding([this](RemapRequest& request) { return remap(request); });
}

kt::ComponentType Gate::describe(kt::ComponentType type, const GateNames& names) {
  auto& [in, out, mapper] = names;
  type.ports.insert(type.ports.begin(), {{in, &Gate::in_}, kt::ownPort<Bus>(out)});
  type.children.insert(type.children.begin(), {mapper, TQBusMapper::modifier()});
  type.wires.insert(
      type.wires.begin(),
      {{in, mapper + ".tqbus_s"}, {mapper + ".tqbus_m", out}, {mapper + ".control", &Gate::mapper_}});
  return type;
}

void Gate::forgetRoutes(Range addresses) {
  if (!in_.busMapChanged.isUnbound()) in_.busMapChanged(addresses.first, addresses.size());
}

}  // namespace tq
