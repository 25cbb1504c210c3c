#include "peripherals/watchdog/talax_watchdog.h"

#include "bus/bus_slave.h"
#include "components/view/kumo_base.h"
#include "peripherals/identification.h"
#include "time/clock_timer.h"

namespace {

constexpr uint32_t kUnlock = 0x1ACCE551;  // what drivers write to the lock register

}  // namespace

const kt::ComponentType& TALAX_Watchdog::type() {
  using T = TALAX_Watchdog;
  static const kt::ComponentType type{
      .name = "TALAX_Watchdog",
      .description = "ZURN Watchdog Module",
      .documentationFile = "src/peripherals/watchdog/talax_watchdog.h",
      .parameters = {{"simhalt", &T::simhalt, false, "Halt on reset.", kt::Change::AtRunTime}},
      .ports = {{"irq_out", &T::irq_out},
                {"reset_out", &T::reset_out},
                kt::ownPort<kt::ClockSignal>("clk_in"),
                kt::ownPort<tq::Bus>("tqbus_s"),
                kt::ownPort<kt::Signal>("reset_in")},
      .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}},
                   {"clocktimer", kt::ClockTimer::type()}},
      .wires = {{"reset_in", &T::setResetInput},
                {"tqbus_s", "busslave.tqbus_s"},
                {"busslave.device", tq::registers({.writes = tq::kWords})},
                {"clk_in", "clocktimer.clk_in"},
                {"clocktimer.timer_callback", &T::expire},
                {&T::timer, "clocktimer.timer_control"}},
      .registers = {{0x000, "TALAX_WDOG_Load", kt::readsWrites(&T::load_, &T::unlessLocked<&T::writeLoad>)},
                    {0x004, "TALAX_WDOG_VALUE", kt::reads(&T::remaining)},
                    {0x008, "TALAX_WDOG_CONTROL",
                     kt::readsWrites(&T::readControl, &T::unlessLocked<&T::writeControl>)},
                    {0x00C, "TALAX_WDOG_INT_CLR", kt::writes(&T::unlessLocked<&T::clearInterrupt>)},
                    {0x010, "TALAX_WDOG_RAW_INT_STATUS", kt::reads(&T::interrupt_)},
                    {0x014, "TALAX_WDOG_MASKED_INT_STATUS", kt::reads(&T::maskedInterrupt)},
                    {0xC00, "TALAX_WDOG_LOCK", kt::readsWrites(&T::locked_, &T::writeLock)},
                    {0xF00, "TALAX_WDOG_TEST_CONTROL",
                     kt::readsWrites(&T::testMode_, &T::unlessLocked<&T::writeTestControl>)},
                    {0xF04, "TALAX_WDOG_TEST_OUTPUT", kt::writes(&T::unlessLocked<&T::writeTestOutput>)}},
      .unlistedRegisters = identification(0x24),
      .make = kt::make<T>};
  return type;
}

void TALAX_Watchdog::onReset(int) {
  load_ = kLongest;
  interrupt_ = interruptEnable_ = resetPending_ = resetEnable_ = locked_ = testMode_ = 0;
  timer.set(load_);
  updateInterrupt();
  updateReset();
}

void TALAX_Watchdog::setResetInput(kt::Signal::State state) {
  if (state == kt::Signal::State::Set) reset(1);
}

void TALAX_Watchdog::reload() {
  if (load_) {
    timer.set(load_);
  } else {
    timer.cancel();
    interrupt_ = 1;
    updateInterrupt();
  }
}

uint32_t TALAX_Watchdog::expire() {
  if (interrupt_) {
    resetPending_ = 1;
    updateReset();
  } else {
    interrupt_ = 1;
    updateInterrupt();
  }
  return load_;
}

void TALAX_Watchdog::updateInterrupt() { irq_out.drive(maskedInterrupt()); }

void TALAX_Watchdog::updateReset() {
  const bool due = resetEnable_ & resetPending_;
  if (!simhalt) {
    reset_out.drive(due);
  } else if (due) {
    printMessage(kt::MessageLevel::Error, "halts the simulation instead of resetting the board");
    debugView().KUMOExecStop();
  }
}

void TALAX_Watchdog::writeLoad(uint32_t value) {
  load_ = value;
  reload();
}

void TALAX_Watchdog::writeControl(uint32_t value) {
  const uint32_t enable = value & 1;
  if (!enable) {
    timer.cancel();
  } else if (!interruptEnable_) {
    reload();
  }
  interruptEnable_ = enable;
  resetEnable_ = value >> 1 & 1;
  updateInterrupt();
  updateReset();
}

void TALAX_Watchdog::clearInterrupt(uint32_t) {
  interrupt_ = resetPending_ = 0;
  if (interruptEnable_) reload();
  updateInterrupt();
  updateReset();
}

void TALAX_Watchdog::writeLock(uint32_t value) { locked_ = value != kUnlock; }

void TALAX_Watchdog::writeTestControl(uint32_t value) {
  testMode_ = value & 1;
  if (testMode_) interrupt_ = resetPending_ = 1;
}

void TALAX_Watchdog::writeTestOutput(uint32_t value) {
  if (!testMode_) return;
  interruptEnable_ |= value & 1;
  resetEnable_ |= value >> 1 & 1;
  updateInterrupt();
  updateReset();
}
