#include "peripherals/system_control/talax_sysctrl.h"

#include "bus/bus_slave.h"
#include "peripherals/identification.h"

template <uint32_t TALAX_SysCtrl::*value, kt::Signal TALAX_SysCtrl::*output>
kt::RegisterAccess TALAX_SysCtrl::controlRegister() {
  return kt::readsWrites(value, [](TALAX_SysCtrl& self, uint32_t written) {
    self.*value = written;
    (self.*output).drive(written != 0);
  });
}

const kt::ComponentType& TALAX_SysCtrl::type() {
  using T = TALAX_SysCtrl;
  static const kt::ComponentType type{
      .name = "TALAX_SysCtrl",
      .description = "Pexim-M Simple System Control",
      .documentationFile = "src/peripherals/system_control/talax_sysctrl.h",
      .ports = {{"remap_out", &T::remap_out},
                {"pmue_out", &T::pmue_out},
                {"lockupreset_out", &T::lockupreset_out},
                kt::ownPort<kt::ClockSignal>("clk_in"),
                kt::ownPort<tq::Bus>("tqbus"),
                kt::ownPort<kt::Signal>("sysreset"),
                kt::ownPort<kt::Signal>("wdogreset"),
                kt::ownPort<kt::Signal>("lockup")},
      .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}}},
      .wires = {{"sysreset", &T::recordReset<SystemReset>},
                {"wdogreset", &T::recordReset<WatchdogReset>},
                {"lockup", &T::recordReset<Lockup>},
                {"tqbus", "busslave.tqbus_s"},
                {"busslave.device", tq::registers({.writes = {.place = tq::Place::AtWords}})}},
      .registers =
          {{0x00, "MEM_CTRL", controlRegister<&T::memoryControl_, &T::remap_out>(), "Memory Remap Control"},
           {0x04, "PMU_CTRL", controlRegister<&T::powerControl_, &T::pmue_out>(), "PMU ENable Control"},
           {0x08, "SYS_CTRL", controlRegister<&T::systemControl_, &T::lockupreset_out>(),
            "Lockup Reset Control"},
           {0x0C, "EMICTRL", &T::externalMemory_, "EMI Control Register"},
           {0x10, "RESET", kt::readsWrites(&T::resetInfo_, &T::clearResetInfo), "Reset Value Control"}},
      .unlistedRegisters = identification(0x26),
      .make = kt::make<T>};
  return type;
}

void TALAX_SysCtrl::onReset(int) {
  // The causes of resets stay until software clears them, since it reads them after the reset.
  memoryControl_ = powerControl_ = systemControl_ = externalMemory_ = 0;
}
