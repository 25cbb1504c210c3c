#include "peripherals/gpio/talax_gpio.h"

#include "bus/bus_slave.h"
#include "peripherals/identification.h"

/// A register that sets or clears bits of a mask where software writes ones. It reads as the whole mask.
template <uint32_t TALAX_GPIO::*bits, TALAX_GPIO::Change change>
kt::RegisterAccess TALAX_GPIO::maskRegister() {
  return kt::readsWrites(bits, [](TALAX_GPIO& gpio, uint32_t ones) {
    gpio.*bits = change == Change::Set ? gpio.*bits | ones : gpio.*bits & ~ones;
    gpio.updateInterrupt();
  });
}

kt::RegisterAccess TALAX_GPIO::pinWindow(uint32_t mask) {
  return kt::readsWrites([mask](TALAX_GPIO& gpio) { return gpio.pins() & mask; },
                         [mask](TALAX_GPIO& gpio, uint32_t value) {
                           gpio.writeDataOut((value & mask) | (gpio.dataOut_ & ~mask));
                         });
}

const kt::ComponentType& TALAX_GPIO::type() {
  using T = TALAX_GPIO;
  static const kt::ComponentType type{
      .name = "TALAX_GPIO",
      .description = "ZURN Vantile General Purpose Input/Output",
      .documentationFile = "src/peripherals/gpio/talax_gpio.h",
      .ports = {kt::ownPort<kt::Value>("GPIO_In"),
                kt::ownPort<tq::Bus>("tqbus"),
                {"GPIO_Out", &T::GPIO_Out},
                {"GPIO_Intr", &T::GPIO_Intr},
                kt::ownPort<kt::Value>("GPIO_MIS")},
      .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}}},
      .wires = {{"GPIO_In", &T::setInput},
                {"tqbus", "busslave.tqbus_s"},
                {"busslave.device", tq::registers({.writes = {.place = tq::Place::AtWords}})}},
      .registers =
          {{0x000, "DATA", kt::readsWrites(&T::dataOut_, &T::writeDataOut), "Data"},
           {0x004, "DATAOUT", kt::readsWrites(&T::dataOut_, &T::writeDataOut), "Data out"},
           {0x010, "OUTENSET", maskRegister<&T::outputEnable_, Change::Set>(), "Data direction set"},
           {0x014, "OUTENCLR", maskRegister<&T::outputEnable_, Change::Clear>(), "Data direction clear"},
           {0x018, "ALTFUNCSET", maskRegister<&T::alternateFunction_, Change::Set>(), "Alt function set"},
           {0x01C, "ALTFUNCCLR", maskRegister<&T::alternateFunction_, Change::Clear>(), "Alt function clear"},
           {0x020, "INTENSET", maskRegister<&T::interruptEnable_, Change::Set>(), "Interrupt enable"},
           {0x024, "INTENCLR", maskRegister<&T::interruptEnable_, Change::Clear>(), "Interrupt clear"},
           {0x028, "INTTYPESET", maskRegister<&T::interruptOnEdge_, Change::Set>(), "Interrupt type set"},
           {0x02C, "INTTYPECLR", maskRegister<&T::interruptOnEdge_, Change::Clear>(), "Interrupt type clear"},
           {0x030, "INTPOLSET", maskRegister<&T::interruptPolarity_, Change::Set>(),
            "Interrupt polarity set"},
           {0x034, "INTPOLCLR", maskRegister<&T::interruptPolarity_, Change::Clear>(),
            "Interrupt polarity clear"},
           {0x038, "INTSTATUSCLR", kt::readsWrites(&T::interruptStatus, &T::clearInterrupts),
            "Interrupt Status/Clear"},
           {0x7FC, "MASKLOWBYTE", pinWindow(0x00FF), "Interrupt Mask"},
           {0xBFC, "MASKHIGHBYTE", pinWindow(0xFF00), "Interrupt Mask"}},
      .unlistedRegisters =
          [] {
            // Bits 9 to 2 of the address select the pins.
            std::vector<kt::Register> registers = identification(0x20);
            for (uint32_t mask = 0; mask < 0xFF; ++mask) {
              registers.emplace_back(0x400 + mask * 4, "", pinWindow(mask));
              registers.emplace_back(0x800 + mask * 4, "", pinWindow(mask << 8));
            }
            return registers;
          }(),
      .make = kt::make<T>};
  return type;
}

void TALAX_GPIO::onReset(int) {
  dataOut_ = outputEnable_ = alternateFunction_ = 0;
  interruptEnable_ = interruptOnEdge_ = interruptPolarity_ = edgesSeen_ = 0;
  previousInput_ = 0;
  updateInterrupt();
}

void TALAX_GPIO::writeDataOut(uint32_t value) {
  dataOut_ = value;
  GPIO_Out.setValue(dataOut_);
}

void TALAX_GPIO::setInput(uint32_t pins) {
  hasInput_ = true;
  input_ = pins & 0xFFFF;
  const uint32_t changed = input_ ^ previousInput_;
  edgesSeen_ |= changed & ~(input_ ^ interruptPolarity_) & interruptOnEdge_ & interruptEnable_;
  previousInput_ = input_;
  updateInterrupt();
}

uint32_t TALAX_GPIO::interruptStatus() const {
  const uint32_t levels = hasInput_ ? (input_ ^ interruptPolarity_) & ~interruptOnEdge_ : 0;
  return ((edgesSeen_ & interruptOnEdge_) | levels) & interruptEnable_ & 0xFFFF;
}

void TALAX_GPIO::clearInterrupts(uint32_t value) {
  edgesSeen_ &= ~value;
  updateInterrupt();
}

void TALAX_GPIO::updateInterrupt() { GPIO_Intr.drive(interruptStatus() != 0); }
