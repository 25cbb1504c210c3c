#include "peripherals/protection/exclusive_squasher.h"

const kt::ComponentType& TQBusExclusiveSquasher::type() {
  static const kt::ComponentType type =
      describe({.name = "TQBusExclusiveSquasher",
                .description = "Squashes the exclusive attribute on bus transactions",
                .kind = "Bus",
                .make = kt::make<TQBusExclusiveSquasher>},
               {.mapper = "bus_modifier"});
  return type;
}

uint32_t TQBusExclusiveSquasher::remap(tq::RemapRequest& request) {
  request.attributes.set(tq::TransactionAttributes::kExclusive, false);
  return tq::kPass;
}
