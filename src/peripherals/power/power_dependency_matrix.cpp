#include "peripherals/power/power_dependency_matrix.h"

#include "bus/bus_slave.h"

using kt::Signal;

namespace {

constexpr uint32_t kSystem = 0;
constexpr uint32_t kAlwaysNeedSystem = 0x107E;

constexpr struct Domain {
  uint32_t index;
  const char* state;    // input: the mode of the domain's power policy unit
  const char* request;  // output to that unit
  uint32_t writable;
} kDomains[] = {
    {kSystem, "pd_sys_hwstate", "pd_sys_powerrequest", 0xF0001},
    {1, "pd_cpu0core_hwstate", "pd_cpu0core_powerrequest", 0xF0001},
    {2, "pd_cpu1core_hwstate", "pd_cpu1core_powerrequest", 0xF0001},
    {3, "combinedpd_sram0_hwstate", "pd_sram0_powerrequest", 0xF000F},
    {4, "combinedpd_sram1_hwstate", "pd_sram1_powerrequest", 0xF0017},
    {5, "combinedpd_sram2_hwstate", "pd_sram2_powerrequest", 0xF0027},
    {6, "combinedpd_sram3_hwstate", "pd_sram3_powerrequest", 0xF0047},
    {12, "pd_cc_hwstate", nullptr, 0},
    {16, nullptr, nullptr, 0xF0001},
    {17, nullptr, nullptr, 0xF0001},
    {18, nullptr, nullptr, 0xF0001},
    {19, nullptr, nullptr, 0xF0001},
};

}  // namespace

const kt::ComponentType& PDCM::type() {
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "PDCM",
        .description = "ZURN Power Dependency Control Matrix (PDCM) model",
        .version = "unreleased",
        .firstParameterId = 0,
        .parameters = {{"ppu_version",
                        &PDCM::ppu_version,
                        0,
                        {0, 1},
                        "The target PPU version (0: v0.8 based PPU, 1: v1.1 based PPU)"}},
        .ports = {kt::ownPort<tq::Bus>("tqbus_s")},
        .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}}},
        .wires = {{"tqbus_s", "busslave.tqbus_s"},
                  {"busslave.device", tq::registers({.reads = tq::kWords, .writes = tq::kWords})}},
        .make = kt::make<PDCM>};
    for (const Domain& domain : kDomains) {
      if (domain.state) {
        type.ports.push_back(kt::ownPort<kt::Value>(domain.state));
        type.wires.push_back({domain.state, [bit = 1u << domain.index](PDCM& matrix, uint32_t mode) {
                                matrix.setState(bit, mode);
                              }});
      }
      if (domain.request) {
        type.ports.emplace_back(
            domain.request, [&domain](PDCM& matrix) -> Signal& { return matrix.requests_[domain.index]; });
      }
      const uint32_t always = domain.index == kSystem ? kAlwaysNeedSystem : 0;
      type.unlistedRegisters.push_back(
          {0x200 + 4 * domain.index, "",
           kt::readsWrites([&domain](PDCM& self) { return self.neededBy_[domain.index]; },
                           [&domain, always](PDCM& self, uint32_t value) {
                             self.neededBy_[domain.index] = (value & domain.writable) | always;
                             self.updateRequests();
                           })});
    }
    return type;
  }();
  return type;
}

void PDCM::setState(uint32_t bit, uint32_t mode) {
  const uint32_t on = ppu_version == 0 ? 0x40 : 0x100;  // each mode has a bit
  const bool isOn = mode == on;
  on_ = isOn ? on_ | bit : on_ & ~bit;
  updateRequests();
}

void PDCM::onReset(int) {
  neededBy_ = {kAlwaysNeedSystem | 1 << kSystem};
  on_ = 0;
  updateRequests();
}

void PDCM::updateRequests() {
  for (const Domain& domain : kDomains) {
    if (domain.request) requests_[domain.index].drive(neededBy_[domain.index] & on_);
  }
}
