#include "peripherals/system_control/fpga_sysctrl.h"

#include <utility>

#include "bus/bus_slave.h"
#include "time/clock_divider.h"

const kt::ComponentType& FPGA_SysCtrl::type() {
  using T = FPGA_SysCtrl;
  static const kt::ComponentType type{
      .name = "FPGA_SysCtrl",
      .description = "FPGA SysCtrl timers LEDs and switches.",
      .ports = {{"clock", &T::clock},
                kt::ownPort<tq::Bus>("tqBus"),
                {"device", &T::device},
                {"FPGA_LED", &T::FPGA_LED},
                {"FPGA_BUTTON", &T::FPGA_BUTTON},
                {"LCD_CS", &T::LCD_CS},
                {"LCD_RESET", &T::LCD_RESET},
                kt::ownPort<kt::TimerCallback>("CallBack100Hz")},
      // Divides the board's 25 MHz clock to 1000 Hz. The counter expires every ten ticks.
      .children = {{"clockdivider", kt::ClockDivider::type(), {{"mul", 100}, {"div", 2500000}}},
                   {"tqbusslave", tq::BusSlave::type()},
                   {"callBack100HzCounter", CounterModule::type()}},
      .wires = {{"tqBus", "tqbusslave.tqbus_s"},
                {"tqbusslave.device", "device"},
                {"clock", "clockdivider.clk_in"},
                {"clockdivider.clk_out", "callBack100HzCounter.clk_in"},
                {"callBack100HzCounter.intr_out", &T::counterExpired},
                {"CallBack100Hz", &T::tick},
                {"FPGA_BUTTON", [](T& t, uint32_t value) { t.buttons_ = value; }}},
      .registers = {{0x00, "FpgaLED", kt::readsWrites(&T::leds_, &T::writeLeds), ""},
                    {0x08, "FpgaBUTTON", kt::readsWrites(&T::readButtons, &T::buttons_), ""},
                    {0x10, "FpgaCLK1HZ", &T::seconds_, ""},
                    {0x14, "FpgaCLK100HZ", &T::hundredths_, ""},
                    {0x18, "FpgaCOUNTER",
                     kt::readsWrites(&T::readCounter<&T::cycles_>, &T::writeCounter<&T::cycles_>), ""},
                    {0x1C, "FpgaPRESCALE", kt::readsWrites(&T::readCounter<&T::prescale_>, &T::writePrescale),
                     ""},
                    {0x20, "FpgaPSCNTR",
                     kt::readsWrites(&T::readCounter<&T::prescaleCounter_>,
                                     &T::writeCounter<&T::prescaleCounter_>),
                     ""},
                    {0x28, "FpgaRESERVED4", kt::constant(0), ""},
                    {0x4C, "FpgaMISC", kt::readsWrites(&T::misc_, &T::writeMisc), ""}},
      .make = kt::make<T>};
  return type;
}

void FPGA_SysCtrl::onBuilt() { ticker_ = dynamic_cast<CounterModule*>(findChild("callBack100HzCounter")); }

void FPGA_SysCtrl::onInit() {
  hasPanel_ = !FPGA_BUTTON.getValue.isUnbound();
  if (!hasPanel_) FPGA_BUTTON.getValue.addBinding([this] { return buttons_; });
}

void FPGA_SysCtrl::onReset(int) {
  // The counter counts from now on, however often it was read just before.
  if (!clock.currentTicks.isUnbound()) lastTicks_ = consumedCycles_ = clock.currentTicks();
  buttons_ = seconds_ = hundredths_ = cycles_ = prescale_ = prescaleCounter_ = 0;
  writeLeds(0);
  writeMisc(0);
  ticker_->setBackgroundLoad(10);
  ticker_->writeControl(CounterModule::kEnable | CounterModule::kPeriodic | CounterModule::kInterruptEnable);
}

void FPGA_SysCtrl::counterExpired(kt::Signal::State state) {
  if (state != kt::Signal::State::Set) return;
  tick();
  ticker_->clearInterrupt();
}

uint32_t FPGA_SysCtrl::tick() {
  seconds_ = ++hundredths_ / 100;
  return 0;
}

void FPGA_SysCtrl::writeLeds(uint32_t value) {
  leds_ = value;
  FPGA_LED.setValue(value);
}

void FPGA_SysCtrl::writeMisc(uint32_t value) {
  constexpr uint32_t kSelectDisplay = 1 << 0, kReleaseDisplayFromReset = 1 << 3;
  misc_ = value;
  LCD_RESET.drive(!(value & kReleaseDisplayFromReset));
  LCD_CS.drive(value & kSelectDisplay);
}

void FPGA_SysCtrl::writePrescale(uint32_t value) {
  updateCycleCounter();
  prescale_ = prescaleCounter_ = value;
}

void FPGA_SysCtrl::updateCycleCounter() {
  constexpr uint64_t kLead = 24;
  uint64_t now = clock.currentTicks();
  // Software that reads the counter several times within one tick still sees time pass, up to a microsecond.
  if (std::exchange(lastTicks_, now) == now && consumedCycles_ < now + kLead) now = consumedCycles_ + 1;
  if (now <= consumedCycles_) return;
  const uint64_t period = uint64_t{prescale_} + 1;
  const uint64_t cycles = prescaleCounter_ + (now - consumedCycles_);
  consumedCycles_ = now;
  cycles_ += static_cast<uint32_t>(cycles / period);
  prescaleCounter_ = static_cast<uint32_t>(cycles % period);
}
