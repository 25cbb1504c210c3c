#include "peripherals/audio/kalu2_audio.h"

#include "bus/bus_slave.h"
#include "bus/register_bank.h"

const kt::ComponentType& KALU2_Audio::type() {
  static const kt::ComponentType type{
      .name = "KALU2_Audio",
      .description = "KALU2 Audio.",
      .ports = {kt::ownPort<tq::Bus>("tqbus")},
      .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}}},
      .wires = {{"tqbus", "busslave.tqbus_s"},
                {"busslave.device", tq::registers({.reads = tq::kAnyAccess, .writes = tq::kAnyAccess})}},
      .make = kt::make<KALU2_Audio>};
  return type;
}
