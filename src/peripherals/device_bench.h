// For tests of devices: puts one device on a bus, with a master in place of the processor. Time only passes
// when the test calls `advance`.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "bus/masters/transaction_generator.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "time/clock_divider.h"
#include "time/manual_scheduler.h"
#include "time/master_clock.h"

class DeviceBench {
 public:
  explicit DeviceBench(const kt::ComponentType& type, kt::Params params = {}, const char* busPort = "tqbus")
      : device(type.instantiate("device", &simulation_, std::move(params))) {
    master_->lookupPort("tqbus_m")->connectTo(device->findPort(busPort));
  }

  void connectClock(const char* clockPort, uint64_t hertz) {
    hertz_ = static_cast<double>(hertz);
    clock_ = kt::ClockDivider::type().instantiate("clock", &simulation_, {{"mul", std::to_string(hertz)}});
    masterClock_->lookupPort("clk_out")->connectTo(*clock_->lookupPort("clk_in"));
    clock_->lookupPort("clk_out")->connectTo(device->findPort(clockPort));
  }
  /// Lets this number of clock ticks pass.
  void advance(double ticks) { simulation_.scheduler.advanceSeconds(ticks / hertz_); }

  /// Initialises and resets the device, as the simulator does before the first instruction.
  void start() {
    device->init();
    device->reset(0);
  }
  uint32_t read(uint64_t address) {
    uint32_t value = 0xBAD;
    EXPECT_TRUE(bus->read32(address, value)) << std::hex << address;
    return value;
  }
  void write(uint64_t address, uint32_t value) {
    EXPECT_TRUE(bus->write32(address, value)) << std::hex << address;
  }
  template <class P>
  P& port(const char* name) {
    return dynamic_cast<P&>(device->findPort(name));
  }

 private:
  kt::ManualSimulation simulation_;
  std::unique_ptr<kt::WroughtComponent> masterClock_ =
      kt::MasterClock::type().instantiate("1Hz", &simulation_);
  std::unique_ptr<kt::WroughtComponent> clock_;
  std::unique_ptr<kt::WroughtComponent> master_ = tq::BusMaster::type().instantiate("master", &simulation_);
  double hertz_ = 1;

 public:
  std::unique_ptr<kt::WroughtComponent> device;
  std::unique_ptr<tq::TransactionGenerator> bus =
      std::make_unique<tq::TransactionGenerator>(static_cast<tq::BusMaster&>(*master_));
};

/// Listens to an output signal of a device.
struct SignalProbe : kt::Signal {
  explicit SignalProbe(kt::Port& output) {
    setValue.addBinding([this](State state) {
      isActive = state == State::Set;
      changes += isActive ? '+' : '-';
    });
    output.connectTo(*this);
  }
  bool isActive = false;
  std::string changes;  // a '+' for each time that it was asserted, a '-' for each release
};
