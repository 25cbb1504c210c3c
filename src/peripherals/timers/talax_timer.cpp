#include "peripherals/timers/talax_timer.h"

#include "bus/bus_slave.h"
#include "peripherals/identification.h"
#include "time/clock_divider.h"

namespace {

// Bits of the simple timer's control register.
constexpr uint32_t kEnable = 1 << 0, kInterruptEnable = 1 << 3;

}  // namespace

const kt::ComponentType& TALAX_Timer::type() {
  using T = TALAX_Timer;
  static const kt::ComponentType type{
      .name = "TALAX_Timer",
      .description = "ZURN Timer Module",
      .documentationFile = "src/peripherals/timers/talax_timer.h",
      .ports = {kt::ownPort<kt::Signal>("irq_out"), kt::ownPort<kt::ClockSignal>("clock"),
                kt::ownPort<tq::Bus>("tqbus")},
      .children = {{"clk_div", kt::ClockDivider::type()},
                   {"busslave", tq::BusSlave::type(), {{"size", 0x1000}}},
                   {"counter", CounterModule::type()}},
      .wires = {{"tqbus", "busslave.tqbus_s"},
                {"busslave.device", tq::registers({.writes = tq::kWords})},
                {"counter.intr_out", "irq_out"},
                {"clock", "clk_div.clk_in"},
                {"clk_div.clk_out", "counter.clk_in"}},
      .registers = {{0x00, "TimerControl", kt::readsWrites(&T::readControl, &T::writeControl)},
                    {0x04, "TimerValue", kt::readsWrites(&T::value, &T::setLoad)},
                    {0x08, "TimerReload", kt::readsWrites(&T::load, &T::setLoad)},
                    {0x0C, "TimerStatusIntClr", kt::readsWrites(&T::status, &T::clearInterrupt)}},
      .unlistedRegisters = identification(0x22),
      .make = kt::make<T>};
  return type;
}

void TALAX_Timer::onReset(int) { counter_->writeControl(CounterModule::kPeriodic); }

uint32_t TALAX_Timer::readControl() const {
  const uint32_t control = counter_->control();
  return (control & CounterModule::kEnable ? kEnable : 0) |
         (control & CounterModule::kInterruptEnable ? kInterruptEnable : 0);
}

void TALAX_Timer::writeControl(uint32_t value) {
  counter_->setControl(CounterModule::kEnable, value & kEnable);
  counter_->restart();
  counter_->setControl(CounterModule::kInterruptEnable, value & kInterruptEnable);
}

void TALAX_Timer::clearInterrupt(uint32_t value) {
  if (value & 1) counter_->clearInterrupt();
}

const kt::ComponentType& TALAX_DualTimer::type() {
  using T = TALAX_DualTimer;
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "TALAX_DualTimer",
        .description = "ZURN Dual-Timer Module",
        .documentationFile = "src/peripherals/timers/talax_timer.h",
        .ports = {kt::ownPort<kt::Signal>("irq_out0"), kt::ownPort<kt::Signal>("irq_out1"),
                  kt::ownPort<kt::ClockSignal>("clock"), kt::ownPort<kt::ClockRateControl>("timer_en", 2),
                  kt::ownPort<tq::Bus>("tqbus")},
        .children = {{"clk_div1", kt::ClockDivider::type()},
                     {"clk_div0", kt::ClockDivider::type()},
                     {"busslave", tq::BusSlave::type(), {{"size", 0x1000}}},
                     {"counter0", CounterModule::type()},
                     {"counter1", CounterModule::type()}},
        .wires = {{"tqbus", "busslave.tqbus_s"},
                  {"busslave.device", tq::registers({.writes = tq::kWords})},
                  {"counter{0..1}.intr_out", "irq_out{0..1}"},
                  {"clock", "clk_div{0..1}.clk_in"},
                  {"clk_div{0..1}.clk_out", "counter{0..1}.clk_in"},
                  {"timer_en[*]", "clk_div{0..1}.rate"}},
        .unlistedRegisters = identification(0x23),
        .make = kt::make<T>};
    for (uint32_t i = 0; i < 2; ++i) {
      auto add = [&](uint32_t offset, const char* name, auto read, auto write) {
        type.registers.push_back(
            {0x20 * i + offset, "Timer" + std::to_string(i + 1) + name,
             kt::readsWrites([=](T& t) { return std::invoke(read, *t.counters_[i]); },
                             [=](T& t, uint32_t value) { std::invoke(write, *t.counters_[i], value); })});
      };
      using Counter = CounterModule;
      auto ignore = [](Counter&, uint32_t) {};
      add(0x00, "Load", &Counter::load, &Counter::setLoad);
      add(0x04, "Value", &Counter::value, ignore);
      add(0x08, "Control", &Counter::control, &Counter::writeControl);
      add(
          0x0C, "IntClr", [](Counter&) { return 0xFF; }, [](Counter& c, uint32_t) { c.clearInterrupt(); });
      add(0x10, "RIS", &Counter::rawInterrupt, ignore);
      add(0x14, "MIS", &Counter::maskedInterrupt, ignore);
      add(0x18, "BGLoad", &Counter::load, &Counter::setBackgroundLoad);
    }
    return type;
  }();
  return type;
}

void TALAX_DualTimer::onBuilt() {
  counters_[0] = dynamic_cast<CounterModule*>(findChild("counter0"));
  counters_[1] = dynamic_cast<CounterModule*>(findChild("counter1"));
}
