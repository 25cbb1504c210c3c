#include "bus/interconnect/tq_bus_router.h"

#include "bus/interconnect/bus_mapper.h"

const kt::ComponentType& TQBusRouter::type() {
  static const kt::ComponentType type{
      .name = "TQBusRouter",
      .description = "Allow transactions to be routed arbitrarily.",
      .kind = "Bus",
      .ports = {kt::ownPort<tq::Bus>("tqbus_s"),
                {"control", &TQBusRouter::control},
                {"tqbus_m", 64,
                 [](TQBusRouter& router, uint32_t i) -> kt::Port& {
                   return *router.findChild("mapper")->lookupPort("tqbus_m", i);
                 }}},
      .children = {{"mapper", tq::TQBusMapper::router()}},
      .wires = {{"tqbus_s", "mapper.tqbus_s"}, {"mapper.control", &TQBusRouter::remap}},
      .make = kt::make<TQBusRouter>};
  return type;
}

uint32_t TQBusRouter::remap(tq::RemapRequest& request) {
  return control.filter(&request.attributes, request.page(), request.isRead);
}
