// A device to copy: two registers, a parameter, an interrupt and a timer. In a real one, the class is in a
// header, and the rest is in a source file beside it. These rows in platform/board.cpp put it on the board,
// where programs find it at 0x50114000 and at interrupt line 90, which no other device uses:
//
//   {"beeper", Beeper::type()}                                               a child
//   {"clockdivider.clk_out", "beeper.clk_in"}, {"beeper.done", "IRQ0[90]"}   wires
//   {"kestr3_peripherals_expansion1", 0x14000, 0x14FFF, "beeper.tqbus"}      an address range
#include "bus/bus_slave.h"
#include "bus/register_bank.h"
#include "components/view/interface.h"
#include "peripherals/device_bench.h"
#include "time/clock_timer.h"

namespace {

// ---- beeper.h

/// A tone generator: one tone at a time, one interrupt when it ends.
class Beeper final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onReset(int level) override;
  void start(uint32_t ticks);  // the target writes START
  uint32_t toneEnded();        // the timer has expired; returns its next count, or 0

  kt::Signal done;
  kt::TimerControl timer;  // our end of the child "timer"
  uint32_t highest = 0;
  uint32_t pitch = 440;
};

// ---- beeper.cpp

const kt::ComponentType& Beeper::type() {
  using T = Beeper;  // all rows and `make` need the same class
  static const kt::ComponentType type{
      .name = "Beeper",
      .description = "Tone generator",
      .parameters = {{"highest", &T::highest, 8000, {20, 20000}, "Highest pitch in hertz"}},
      .ports = {kt::ownPort<tq::Bus>("tqbus"), kt::ownPort<kt::ClockSignal>("clk_in"), {"done", &T::done}},
      .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}}, {"timer", kt::ClockTimer::type()}},
      .wires = {{"tqbus", "busslave.tqbus_s"},
                {"busslave.device", tq::registers({.writes = tq::kWords})},
                {"clk_in", "timer.clk_in"},
                {&T::timer, "timer.timer_control"},
                {"timer.timer_callback", &T::toneEnded}},
      .registers = {{0x00, "PITCH", &T::pitch, "Tone in hertz"},
                    {0x04, "START", kt::writes(&T::start), "Length of the tone in ticks"}},
      .make = kt::make<T>};
  return type;
}

void Beeper::onReset(int) {
  timer.cancel();
  pitch = 440;
  done.drive(false);
}

void Beeper::start(uint32_t ticks) {
  pitch = std::min(pitch, highest);
  done.drive(false);
  timer.set(ticks);
}

uint32_t Beeper::toneEnded() {
  done.drive(true);
  return 0;
}

// ---- What follows from the table

TEST(ExampleDevice, WorksOnTheBus) {
  DeviceBench beeper(Beeper::type(), {{"highest", "1000"}});
  beeper.connectClock("clk_in", 1'000'000);
  SignalProbe done(beeper.port<kt::Signal>("done"));
  beeper.start();
  beeper.write(0x00, 5000);
  beeper.write(0x04, 100);
  EXPECT_EQ(beeper.read(0x00), 1000u);
  beeper.advance(99);
  EXPECT_FALSE(done.isActive);
  beeper.advance(1);
  EXPECT_TRUE(done.isActive);
}

TEST(ExampleDevice, AppearsInTheListingAndInTheDebugger) {
  const auto described = kt::describeInstances(Beeper::type());
  ASSERT_EQ(described[0].parameters.size(), 1u);
  EXPECT_EQ(described[0].parameters[0].description, "Highest pitch in hertz");

  DeviceBench beeper(Beeper::type());
  beeper.connectClock("clk_in", 1'000'000);
  SignalProbe done(beeper.port<kt::Signal>("done"));
  beeper.start();
  kt::KUMOMap map;
  beeper.device->populateKUMOMap(map, "");
  auto* view = eslapi::obtain<eslapi::KUMO>(map["device"]);
  ASSERT_NE(view, nullptr);

  eslapi::KUMORegDesc_t registers[4];
  uint32_t count = 0;
  ASSERT_EQ(view->KUMORegGetMap(0, 0, 4, &count, registers), eslapi::KUMO_STATUS_OK);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(registers[1].name, "START");
  EXPECT_EQ(registers[1].description, "Length of the tone in ticks");

  eslapi::KUMORegValue_t start{.regNumber = 1, .bytes = {50}};
  ASSERT_EQ(view->KUMORegWrite(1, &start, &count, true), eslapi::KUMO_STATUS_OK);
  beeper.advance(50);
  EXPECT_TRUE(done.isActive) << "a debugger's write has the same effect as the target's";

  eslapi::KUMOParameterInfo_t highest;
  ASSERT_EQ(view->KUMOGetParameterInfo("highest", &highest), eslapi::KUMO_STATUS_OK);
  eslapi::KUMOParameterValue_t value{
      .parameterID = highest.id, .dataType = eslapi::KUMO_PARAM_INT, .intValue = 99'999};
  eslapi::KUMOFactoryErrorMessage_t error;
  ASSERT_EQ(view->KUMOSetParameters(1, &value, &error), eslapi::KUMO_STATUS_OK);
  ASSERT_EQ(view->KUMOGetParameterValues(1, &count, &value), eslapi::KUMO_STATUS_OK);
  EXPECT_EQ(value.intValue, 20'000) << "within its range";

  char answer[32];
  ASSERT_EQ(view->KUMOXfaceBypass(26, "GetProperty:component_name", sizeof answer, answer),
            eslapi::KUMO_STATUS_OK);
  EXPECT_STREQ(answer, "Beeper");
}

}  // namespace
