// A small platform for tests and benchmarks: a master, two decoders, a gate, memory and a device.
#pragma once

#include <functional>
#include <memory>

#include "bus/bus_slave.h"
#include "bus/interconnect/bus_decoder.h"
#include "bus/interconnect/gate.h"
#include "bus/masters/transaction_generator.h"
#include "bus/register_bank.h"

namespace tq::test {

/// Decides as the test wants, and counts how often it is asked.
class TestGate final : public Gate {
 public:
  static const kt::ComponentType& type() {
    static const kt::ComponentType type = describe({.name = "TestGate", .make = kt::make<TestGate>});
    return type;
  }
  explicit TestGate(const kt::Creation& creation) : Gate(creation) {}
  using Gate::forgetRoutes;

  std::function<uint32_t(RemapRequest&)> decide = [](RemapRequest&) { return kPass; };
  int questions = 0;

 private:
  uint32_t remap(RemapRequest& request) override {
    ++questions;
    const auto decision = decide;  // a copy, because it may replace `decide`
    return decision(request);
  }
};

class TestDevice final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type() {
    static const kt::ComponentType type{
        .name = "TestDevice",
        .ports = {kt::ownPort<Bus>("tqbus")},
        .children = {{"busslave", BusSlave::type(), {{"size", 0x1000}}}},
        .wires = {{"tqbus", "busslave.tqbus_s"}, {"busslave.device", &TestDevice::registers}},
        .registers = {{0x00, "VALUE", &TestDevice::value, "Keeps what is written"},
                      {0x04, "ACTION", kt::writes(&TestDevice::act), "Does what the test wants"},
                      {0xFE0, "ID", kt::constant(0x12345678), "Identification"}},
        .make = kt::make<TestDevice>};
    return type;
  }
  using WroughtComponent::WroughtComponent;

  uint32_t value = 0;
  std::function<void()> action;

 private:
  void act(uint32_t) {
    if (action) action();
  }
  RegisterBank registers{*this, {.writes = kWords}};
};

/// 0x20000000: 64 KiB of memory behind the gate. 0x40000000: the device.
class TestBoard final : public kt::WroughtComponent {
 public:
  static constexpr uint64_t kMemory = 0x20000000;
  static constexpr uint64_t kMemorySize = 0x10000;
  static constexpr uint64_t kDevice = 0x40000000;

  static const kt::ComponentType& type() {
    static const kt::ComponentType type{
        .name = "TestBoard",
        .children = {{"master", BusMaster::type()},
                     {"outer", BusDecoder::type()},
                     {"inner", BusDecoder::type()},
                     {"gate", TestGate::type()},
                     {"ram", BusSlave::type(), {{"size", kMemorySize}}},
                     {"device", TestDevice::type()}},
        .wires = {{"master.tqbus_m", "outer.tqbus_s"},
                  {"gate.tqbus_m", "ram.tqbus_s"},
                  {&TestBoard::masterControl, "master.control"},
                  {&TestBoard::ram, "ram.control"}},
        .addressRanges = {{"outer", 0x20000000, 0x4FFFFFFF, "inner.tqbus_s", 0x20000000},
                          {"inner", kMemory, kMemory + kMemorySize - 1, "gate.tqbus_s"},
                          {"inner", kDevice, kDevice + 0xFFF, "device.tqbus"}},
        .make = kt::make<TestBoard>};
    return type;
  }
  static std::unique_ptr<TestBoard> create() {
    std::unique_ptr<kt::WroughtComponent> board = type().instantiate("board");
    return std::unique_ptr<TestBoard>(static_cast<TestBoard*>(board.release()));
  }
  using WroughtComponent::WroughtComponent;

  template <class T>
  T& child(const char* name) {
    return dynamic_cast<T&>(*findChild(name));
  }
  TestGate& gate() { return child<TestGate>("gate"); }
  TestDevice& device() { return child<TestDevice>("device"); }
  std::unique_ptr<TransactionGenerator> createGenerator() {
    return std::unique_ptr<TransactionGenerator>(masterControl.createTransactionGenerator());
  }

  TransactionMasterControl masterControl;
  BusSlaveControl ram;

 private:
  void onBuilt() override { ram.setAccess(0, kMemorySize, accessType::ReadWrite, accessMode::Memory); }
};

}  // namespace tq::test
