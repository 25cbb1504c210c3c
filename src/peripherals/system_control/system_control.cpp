#include "peripherals/system_control/system_control.h"

#include <utility>

#include "bus/bus_slave.h"
#include "bus/masters/bus_master.h"
#include "peripherals/identification.h"

using kt::Signal;

namespace {

constexpr const char* kAuthentication[] = {"dbgen", "niden", "spiden", "spniden"};

/// The inputs, with their bits in the reset syndrome.
constexpr struct {
  uint32_t request;
  const char* port;
} kResetRequests[] = {
    {1, "nonsecure_watchdog_reset_request"},  {2, "secure_watchdog_reset_request"},
    {3, "slow_clock_watchdog_reset_request"}, {4, "subsystem_hardware_reset_request"},
    {6, "crypto_warm_reset_request"},         {7, "host_level_reset_request"},
    {8, "cpu0_warm_reset_request"},           {9, "cpu1_warm_reset_request"},
    {10, "cpu2_warm_reset_request"},          {11, "cpu3_warm_reset_request"},
    {12, "cpu0_lockup_reset_request"},        {13, "cpu1_lockup_reset_request"},
    {14, "cpu2_lockup_reset_request"},        {15, "cpu3_lockup_reset_request"},
};
constexpr uint32_t kPowerOn = 1 << 0;       // in the reset syndrome
constexpr uint32_t kWarmRequests = 0x0FE0;  // all others cause a power-on reset
constexpr uint32_t kVectorTable = 0x10000000;

uint32_t withBit(uint32_t word, uint32_t bit, bool on) { return on ? word | bit : word & ~bit; }

}  // namespace

const kt::ComponentType& KESTR3_SystemControl::type() {
  using Self = KESTR3_SystemControl;
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "KESTR3_SystemControl",
        .description = "KESTR Subsystem System 3.0 Control registers",
        .kind = "Other",
        .parameters = {{"NUMCPU", &Self::NUMCPU, 1, {1, 4}, "Number of Pexim-M CPU cores in the subsystem"},
                       {"NUMVMBANK", &Self::NUMVMBANK, 2, {0, 4}, "Number of Volatile Memory Banks"},
                       {"cpu0wait", &Self::cpu0wait, false, "Whether to hold cpu0 in reset at boot"},
                       {"cpu1wait", &Self::cpu1wait, true, "Whether to hold cpu1 in reset at boot"},
                       {"cpu2wait", &Self::cpu2wait, true, "Whether to hold cpu2 in reset at boot"},
                       {"cpu3wait", &Self::cpu3wait, true, "Whether to hold cpu3 in reset at boot"}},
        .ports = {kt::ownPort<tq::Bus>("tqbus_s"),
                  kt::ownPort<tq::Bus>("pdcm_tqbus_m"),
                  {"initsvtor", &Self::initsvtor},
                  {"cpuwait_out", &Self::cpuwait_out},
                  kt::ownPort<Signal>("software_reset_request"),
                  {"po_reset", &Self::po_reset},
                  {"warm_reset", &Self::warm_reset}},
        .children = {{"busslave", tq::BusSlave::type(), {{"size", 4096}}},
                     {"busmaster", tq::BusMaster::type()}},
        .wires = {{"tqbus_s", "busslave.tqbus_s"},
                  {"busslave.device", tq::registers({.writes = tq::kWords})},
                  {"busmaster.tqbus_m", "pdcm_tqbus_m"},
                  {&Self::busmaster_control, "busmaster.control"}},
        .registers = {{0x000, "SECDBGSTAT", reads(&Self::secureDebug_)},
                      {0x004, "SECDBGSET", writes(&Self::setSecureDebug)},
                      {0x008, "SECDBGCLR", writes(&Self::clearSecureDebug)},
                      {0x100, "RESET_SYNDROME", &Self::syndrome_, "", {.writable = 0xFFFF}},
                      {0x104, "RESET_MASK", &Self::mask_, "", {.writable = kMaskable}},
                      {0x108, "SWRESET", writes(&Self::requestSoftwareReset)},
                      {0x10C, "GRETREG", &Self::retained_, "", {.writable = 0xFFFF}}},
        .unlistedRegisters = identification(0x54),
        .make = kt::make<Self>};
    for (uint32_t i = 0; i < std::size(kAuthentication); ++i) {
      const std::string signal = kAuthentication[i];
      type.ports.emplace_back(signal + "_out", [i](Self& self) -> Signal& { return self.authentication[i]; });
      type.ports.push_back(kt::ownPort<Signal>(signal + "_in"));
      type.wires.push_back({signal + "_in", [i](Self& self, Signal::State state) {
                              self.authenticationInputs_ =
                                  withBit(self.authenticationInputs_, 1u << i, state == Signal::State::Set);
                              self.updateDebugAuthenticationOutputs();
                            }});
    }
    for (const auto& [request, port] : kResetRequests) {
      type.ports.push_back(kt::ownPort<Signal>(port));
      type.wires.push_back({port, [bit = 1u << request](Self& self, Signal::State state) {
                              self.setRequest(bit, state == Signal::State::Set);
                            }});
    }
    for (uint32_t cpu = 0; cpu < kCpus; ++cpu) {
      type.registers.push_back(
          {0x110 + 4 * cpu, "INITSVRTOR" + std::to_string(cpu),
           kt::readsWrites([cpu](Self& self) { return self.hasCpu(cpu) ? self.vectorTables_[cpu] : 0; },
                           [cpu](Self& self, uint32_t value) { self.setVectorTable(cpu, value); })});
    }
    type.registers.push_back({0x120, "CPUWAIT", readsWrites(&Self::cpuWait_, &Self::writeCpuWait)});
    type.registers.push_back({0x1FC, "PWRCTRL", &Self::power_, "", {.writable = 3}});
    // These registers are in the power dependency matrix. Only the first and the last one can be written.
    for (uint32_t offset = 0x200; offset <= 0x24C; offset += 4) {
      kt::RegisterAccess access = kt::reads([offset](Self& self) { return self.readPowerMatrix(offset); });
      if (offset == 0x200 || offset == 0x24C) {
        access.write = kt::writes([offset](Self& self, uint32_t value) {
                         self.powerMatrix_->write32(offset, value);
                       }).write;
      }
      type.unlistedRegisters.push_back({offset, "", std::move(access)});
    }
    return type;
  }();
  return type;
}

void KESTR3_SystemControl::onBuilt() { vectorTables_.fill(kVectorTable); }

void KESTR3_SystemControl::onInit() { powerMatrix_.reset(busmaster_control.createTransactionGenerator()); }

void KESTR3_SystemControl::onReset(int level) {
  if (level == 0) {
    // A reset that was requested here keeps its cause in the syndrome.
    if (!std::exchange(coldRequested_, false)) syndrome_ = kPowerOn;
    mask_ = 0;
    retained_ = 0;
    resetVectorTables();
    requests_ = authenticationInputs_ = 0;
    cpuWait_ = cpu0wait | cpu1wait << 1 | cpu2wait << 2 | cpu3wait << 3;
  }
  requests_ &= ~kSoftwareRequest;
  changeSecureDebug(0x55);  // enabled here, inputs ignored
  power_ = 3;
  for (uint32_t cpu = 0; hasCpu(cpu); ++cpu) cpuwait_out[cpu].drive(cpuWait_ >> cpu & 1);
}

void KESTR3_SystemControl::changeSecureDebug(uint32_t bits) {
  secureDebug_ = bits & 0xFF;
  updateDebugAuthenticationOutputs();
}

void KESTR3_SystemControl::updateDebugAuthenticationOutputs() {
  for (uint32_t i = 0; i < authentication.size(); ++i) {
    const bool inputDecides = secureDebug_ >> (2 * i + 1) & 1;
    const bool enabled = inputDecides ? !(authenticationInputs_ >> i & 1) : secureDebug_ >> (2 * i) & 1;
    authentication[i].drive(enabled);
  }
}

void KESTR3_SystemControl::requestSoftwareReset(uint32_t value) {
  constexpr uint32_t kReset = 1 << 9;
  setRequest(kSoftwareRequest, value & kReset);
}

void KESTR3_SystemControl::setRequest(uint32_t bit, bool active) {
  requests_ = withBit(requests_, bit, active);
  evaluateResetRequests();
}

void KESTR3_SystemControl::evaluateResetRequests() {
  // Each output resets the whole board, including this component, before its call returns. So the requests
  // are checked again after every change, until nothing changes.
  for (;;) {
    const uint32_t active = requests_ & (~kMaskable | mask_);
    syndrome_ |= active;
    const bool cold = active & ~kWarmRequests, warm = active & kWarmRequests;
    if (cold != coldActive_) {
      coldActive_ = cold;
      if (cold) {
        coldRequested_ = true;
        resetVectorTables();  // before the processors start there
      }
      po_reset.drive(cold);
    } else if (warm != warmActive_) {
      warmActive_ = warm;
      warm_reset.drive(warm);
    } else {
      return;
    }
  }
}

void KESTR3_SystemControl::setVectorTable(uint32_t cpu, uint32_t address) {
  if (!hasCpu(cpu) || !initsvtor[cpu].setValue.isConnected()) return;
  vectorTables_[cpu] = address & ~0x3Fu;
  initsvtor[cpu].setValue(vectorTables_[cpu]);
}

/// Only resets the tables that software has moved. The other processors start where the user says.
void KESTR3_SystemControl::resetVectorTables() {
  for (uint32_t cpu = 0; cpu < kCpus; ++cpu) {
    if (vectorTables_[cpu] != kVectorTable) setVectorTable(cpu, kVectorTable);
  }
}

void KESTR3_SystemControl::writeCpuWait(uint32_t value) {
  const uint32_t changed = cpuWait_ ^ value;
  cpuWait_ = value & 0xF;
  for (uint32_t cpu = 0; hasCpu(cpu); ++cpu) {
    if (changed >> cpu & 1) cpuwait_out[cpu].drive(cpuWait_ >> cpu & 1);
  }
}

uint32_t KESTR3_SystemControl::readPowerMatrix(uint32_t offset) {
  uint32_t value = 0;
  powerMatrix_->read32(offset, value);
  return value;
}
