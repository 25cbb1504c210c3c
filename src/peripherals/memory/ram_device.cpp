#include "peripherals/memory/ram_device.h"

#include "bus/bus_slave.h"

const kt::ComponentType& RAMDevice::type() {
  using T = RAMDevice;
  static const kt::ComponentType type{
      .name = "RAMDevice",
      .description = "RAM device, can be dynamic or static ram.",
      .parameters =
          {{"size", &T::size, kt::Hex{0x100000000}, "Memory Size"},
           {"fill1", &T::fill1, kt::Hex{0xDFDFDFCF},
            "Fill pattern 1, initialise memory at start of simulation with alternating fill1, fill2 pattern"},
           {"fill2", &T::fill2, kt::Hex{0xCFDFDFDF},
            "Fill pattern 2, initialise memory at start of simulation with alternating fill1, fill2 pattern"},
           {"enable_atomic_ops", &T::enable_atomic_ops, false, "Supports Atomic Operations"}},
      .ports = {{"tqbus", &T::tqbus}},
      .children = {{"bus_slave", tq::BusSlave::type(), {{"size", &T::size}}}},
      .wires = {{"tqbus", "bus_slave.tqbus_s"}, {&T::memory_, "bus_slave.control"}},
      .make = kt::make<T>};
  return type;
}

void RAMDevice::onInit() {
  memory_.setFillPattern(fill1, fill2);
  memory_.setAccess(0, size, tq::accessType::ReadWrite, tq::accessMode::Memory);
  if (enable_atomic_ops) {
    tq::slave_config_t config{.atomicsServed = true};
    memory_.configure(&config);
  }
}
