// For tests of devices: one device on a bus, with a master in the processor's place.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "bus/masters/transaction_generator.h"
#include "components/component_type.h"
#include "framework/protocols.h"

class DeviceBench {
 public:
  explicit DeviceBench(const kt::ComponentType& type, kt::Params params = {}, const char* busPort = "tqbus",
                       kt::SimulationContext* context = nullptr)
      : device(type.instantiate("device", context, std::move(params))),
        master_(tq::BusMaster::type().instantiate("master", context)) {
    master_->lookupPort("tqbus_m")->connectTo(*device->lookupPort(busPort));
    bus = std::make_unique<tq::TransactionGenerator>(static_cast<tq::BusMaster&>(*master_));
  }

  /// As the engine does it before the first instruction.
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
    return dynamic_cast<P&>(*device->lookupPort(name));
  }

  std::unique_ptr<kt::WroughtComponent> device;

 private:
  std::unique_ptr<kt::WroughtComponent> master_;

 public:
  std::unique_ptr<tq::TransactionGenerator> bus;
};

/// The far end of a device's output signal.
struct SignalProbe : kt::Signal {
  explicit SignalProbe(kt::Port& output) {
    setValue.addBinding([this](State state) {
      isActive = state == State::Set;
      changes += isActive ? '+' : '-';
    });
    output.connectTo(*this);
  }
  bool isActive = false;
  std::string changes;  // '+' for every time that it was asserted, '-' for every release
};
