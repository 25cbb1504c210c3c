#include "peripherals/vga/kalu2_vga.h"

#include "bus/bus_slave.h"

const kt::ComponentType& KALU2_VGA::type() {
  using T = KALU2_VGA;
  static const kt::ComponentType type{
      .name = "KALU2_VGA",
      .description = "VGA display interface between main bus and visualisation.",
      .kind = "Other",
      .parameters = {{"SCC_ID.AN",
                      &T::applicationNote_,
                      kt::Hex{0},
                      {0, 4095},
                      "SCC_ID[15:4], Primary part number i.e. Application Note number"},
                     {"SCC_ID.Variant",
                      &T::variant_,
                      kt::Hex{0},
                      {0, 15},
                      "SCC_ID[23:20], X in the FGPA version 'rXpY'"},
                     {"SCC_ID.Revision",
                      &T::revision_,
                      kt::Hex{1},
                      {0, 15},
                      "SCC_ID[3:0], Y in the FGPA version 'rXpY'"}},
      .ports = {kt::ownPort<tq::Bus>("tqbus"),
                kt::ownPort<tq::Bus>("leds"),
                {"leds1", &T::leds1},
                kt::ownPort<tq::Device>("VGA_memory"),
                {"LEDS", &T::LEDS},
                {"DIP_switches", &T::DIP_switches}},
      .children = {{"tqbusslave1", tq::BusSlave::type()}, {"tqbusslave", tq::BusSlave::type()}},
      .wires = {{"leds", "tqbusslave1.tqbus_s"},
                {"tqbusslave1.device", "leds1"},
                {"tqbus", "tqbusslave.tqbus_s"},
                {"tqbusslave.device", "VGA_memory"}},
      .unlistedRegisters = {{0x004, "", kt::readsWrites(&T::readLeds, &T::writeLeds), ""},
                            {0x00C, "", kt::reads(&T::readSwitches), ""},
                            {0xFF8, "", kt::constant(0x03200708), ""},
                            {0xFFC, "", kt::reads(&T::boardId), ""}},
      .make = kt::make<T>};
  return type;
}
