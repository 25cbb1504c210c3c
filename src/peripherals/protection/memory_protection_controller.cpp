#include "peripherals/protection/memory_protection_controller.h"

#include <algorithm>

#include "bus/bus_slave.h"

using kt::constant;
using kt::reads;
using kt::readsWrites;
using kt::writes;

kt::ComponentType MemoryProtectionController::describe(kt::ComponentType type, uint32_t part) {
  using Mpc = MemoryProtectionController;
  type.ports.insert(type.ports.end(), {{"mpc_irq", &Mpc::mpc_irq},
                                       kt::ownPort<tq::Bus>("config_tqbus_s"),
                                       kt::ownPort<kt::Value_64>("idau_invalidate_region")});
  type.children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}},
                   {"gating_disabled_thread_event", kt::SchedulerThreadEvent::type()}};
  const tq::AccessRules anywhere{.place = tq::Place::Anywhere};
  const tq::RegisterRules rules{
      .reads = anywhere, .writes = anywhere, .mustBePrivileged = true, .writesMustBeSecure = true};
  type.wires.insert(type.wires.end(), {{"config_tqbus_s", "busslave.tqbus_s"},
                                       {"busslave.device", tq::registers(rules)},
                                       {&Mpc::gatingDisabled_, "gating_disabled_thread_event.control"},
                                       {"idau_invalidate_region", &Mpc::invalidateRegion}});
  const kt::Register registers[] = {
      {0x000, "CTRL", readsWrites(&Mpc::control_, &Mpc::writeControl), "CTRL"},
      {0x010, "BLK_MAX", reads(&Mpc::BLK_MAX), "BLK_MAX"},
      {0x014, "BLK_CFG", reads(&Mpc::blockConfig_), "BLK_CFG"},
      {0x018, "BLK_IDX", readsWrites(&Mpc::index_, &Mpc::writeIndex), "BLK_IDX"},
      {0x01C, "BLK_LUT", readsWrites(&Mpc::readTable, &Mpc::writeTable), "BLK_LUT[n]"},
      {0x020, "INT_STAT", reads(&Mpc::interruptStatus), "INT_STAT"},
      {0x024, "INT_CLEAR", writes(&Mpc::clearInterrupt), "INT_CLEAR"},
      {0x028, "INT_EN", readsWrites(&Mpc::interruptEnable_, &Mpc::enableInterrupt), "INT_EN"},
      {0x02C, "INT_INFO1_virtual", reads(&Mpc::capturedAddress), "INT_INFO1"},
      {0x030, "INT_INFO2_virtual", reads(&Mpc::interruptInfo), "INT_INFO2"},
      {0x034, "INT_SET", writes(&Mpc::raiseInterrupt), "INT_SET"},
      {0xFD0, "PIDR4", constant(0x04), "Peripheral ID 4"},
      {0xFD4, "PIDR5", constant(0x00), "Peripheral ID 5"},
      {0xFD8, "PIDR6", constant(0x00), "Peripheral ID 6"},
      {0xFDC, "PIDR7", constant(0x00), "Peripheral ID 7"},
      {0xFE0, "PIDR0", constant(part), "Peripheral ID 0"},
      {0xFE4, "PIDR1", constant(0xB8), "Peripheral ID 1"},
      {0xFE8, "PIDR2", constant(0x0B), "Peripheral ID 2"},
      {0xFF0, "CIDR0", constant(0x0D), "Component ID 0"},
      {0xFF4, "CIDR1", constant(0xF0), "Component ID 1"},
      {0xFF8, "CIDR2", constant(0x05), "Component ID 2"},
      {0xFFC, "CIDR3", constant(0xB1), "Component ID 3"}};
  type.registers.insert(type.registers.end(), std::begin(registers), std::end(registers));
  std::ranges::sort(type.registers, {}, &kt::Register::offset);
  return Gate::describe(std::move(type));
}

void MemoryProtectionController::onInit() {
  const uint64_t wordSpan = uint64_t{32} << (blockConfig_ + 5);
  MemGating::configure({.blockConfig = blockConfig_, .size = (uint64_t{BLK_MAX} + 1) * wordSpan});
}

void MemoryProtectionController::onReset(int) {
  control_ = controlAfterReset();
  index_ = 0;
  interruptEnable_ = 0;
  captured_ = {};
  clearTable();
  forgetRoutes();
  gatingDisabled_.notify();  // waiting accesses continue
}

uint32_t MemoryProtectionController::remap(tq::RemapRequest& request) {
  if (isDisabled() || request.attributes.isDebug()) return tq::kPass;
  while (control_ & kGateRequest) {
    if (refusesWhileGated() || !gatingDisabled_.wait()) return tq::kBusError;
  }
  const bool aimsAtSecure = request.attributes.userFlags & tq::TransactionAttributes::kTargetSecure;
  if (request.attributes.isNonSecure() && aimsAtSecure) {
    return answersWithError() ? tq::kBusError : tq::kReadAsZero;
  }
  return check(request);
}

void MemoryProtectionController::writeControl(uint32_t value) {
  if (isLocked()) return;
  control_ = value & writableControlBits() & ~kGateAcknowledge;
  if (control_ & kGateRequest) control_ |= kGateAcknowledge;
  forgetRoutes();
  if (!(control_ & kGateRequest)) gatingDisabled_.notify();
}

void MemoryProtectionController::writeIndex(uint32_t value) {
  if (value <= BLK_MAX) index_ = value;
}

void MemoryProtectionController::advanceIndex() {
  if (control_ & kAutoIncrement) index_ = std::min(index_ + 1, BLK_MAX);
}

uint32_t MemoryProtectionController::readTable() {
  const uint32_t word = tableWord(index_);
  advanceIndex();
  return word;
}

void MemoryProtectionController::writeTable(uint32_t value) {
  if (isLocked()) return;
  setTableWord(index_, value);
  advanceIndex();
  forgetRoutes();
}

void MemoryProtectionController::setInterrupt(bool pending) {
  interruptPending_ = pending;
  mpc_irq.drive(pending);
}

void MemoryProtectionController::clearInterrupt(uint32_t value) {
  if (value & 1) setInterrupt(false);
}

void MemoryProtectionController::enableInterrupt(uint32_t value) {
  if (!isLocked()) interruptEnable_ = value & 1;
}

void MemoryProtectionController::raiseInterrupt(uint32_t value) {
  if (value & interruptEnable_ & 1 && !isInterruptSetLocked()) setInterrupt(true);
}

// ---- The first generation

const kt::ComponentType& KESTR_MemoryProtectionController::type() {
  using Mpc = KESTR_MemoryProtectionController;
  static const kt::ComponentType type = describe(
      {.name = "KESTR_MemoryProtectionController",
       .description = "KESTR Subsystem Memory Protection Controller",
       .documentationFile = "src/peripherals/protection/memory_protection_controller.h",
       .parameters =
           {{"BLK_CFG", &Mpc::blockConfig_, kt::Hex{3}, {0, 15}, "Block size configuration"},
            {"BLK_MAX", &Mpc::BLK_MAX, kt::Hex{0xFFFF}, {1, 0x7FFFFFF}, "Maximum block index configuration"},
            {"GATE_RESP",
             &Mpc::GATE_RESP,
             kt::Hex{0},
             {0, 1},
             "Response on data QLT when accessed during programming lock: 0 = wait, 1 = bus error"},
            {"DISABLE_GATING", &Mpc::DISABLE_GATING, false, "Disable Memory gating logic"}},
       .make = kt::make<Mpc>},
      0x60);
  return type;
}

void KESTR_MemoryProtectionController::capture(const Access& refused) {
  if (!interruptEnable_ || interruptPending_) return;
  const bool isNonSecure = refused.attributes.isNonSecure();
  captured_ = {.address = refused.address,
               .master = refused.attributes.masterId,
               .isNonSecure = isNonSecure,
               .isBlockNonSecure = !isNonSecure};  // or the access would have passed
  setInterrupt(true);
}

uint32_t KESTR_MemoryProtectionController::interruptInfo() const {
  return (captured_.master & 0xFFFF) | uint32_t{captured_.isNonSecure} << 16 |
         uint32_t{captured_.isBlockNonSecure} << 17;
}

// ---- The second generation

const kt::ComponentType& KESTR3_MemoryProtectionController::type() {
  using Mpc = KESTR3_MemoryProtectionController;
  static const kt::ComponentType type = describe(
      {.name = "KESTR3_MemoryProtectionController",
       .description = "KESTR Subsystem LMO-820 Memory Protection Controller",
       .documentationFile = "src/peripherals/protection/memory_protection_controller.h",
       .properties = {{"description", "KESTR Subsystem LUM-420 Memory Protection Controller"}},
       .parameters =
           {{"BLK_SIZE", &Mpc::blockConfig_, kt::Hex{3}, {3, 15}, "Block size configuration"},
            {"BLK_MAX", &Mpc::BLK_MAX, kt::Hex{0xFFFF}, {1, 0x7FFFFFF}, "Maximum block index configuration"},
            {"GATE_PRESENT", &Mpc::GATE_PRESENT, true, "Memory gating logic present/not"},
            {"IRQ_ENABLE_RD", &Mpc::IRQ_ENABLE_RD, true, "Interrupt enable read"},
            {"IRQ_ENABLE_WR", &Mpc::IRQ_ENABLE_WR, true, "Interrupt enable write"}},
       .ports = {kt::ownPort<kt::ValueState>("cfg_sec_resp"), kt::ownPort<kt::ValueState>("cfg_init_value")},
       .wires = {{"cfg_sec_resp", &Mpc::setSecurityResponse},
                 {"cfg_sec_resp", &Mpc::securityResponse},
                 {"cfg_init_value", [](Mpc& mpc, uint32_t value) { mpc.initValue_ = value; }},
                 {"cfg_init_value", [](Mpc& mpc) { return mpc.initValue_; }}},
       .registers = {{0xFEC, "PIDR3", constant(0x00), "Peripheral ID 3"}},
       .make = kt::make<Mpc>},
      0x65);
  return type;
}

void KESTR3_MemoryProtectionController::setSecurityResponse(uint32_t value) {
  securityResponse_ = value;
  forgetRoutes();
}

uint32_t KESTR3_MemoryProtectionController::writableControlBits() const {
  if (!GATE_PRESENT) return kLock | kAutoIncrement;
  // The answer to gated accesses can't change while the gate is requested.
  return kLock | kAutoIncrement | kGateRequest | (control_ & kGateRequest ? 0 : kGateResponse);
}

void KESTR3_MemoryProtectionController::capture(const Access& refused) {
  captured_.isRead = refused.isRead;
  if (!(refused.isRead ? IRQ_ENABLE_RD : IRQ_ENABLE_WR)) return;
  if (interruptPending_) {
    captured_.hasOverflown = true;
    return;
  }
  captured_.address = refused.address;
  captured_.master = refused.attributes.masterId;
  captured_.isNonSecure = refused.attributes.isNonSecure();
  if (interruptEnable_) setInterrupt(true);
}

uint32_t KESTR3_MemoryProtectionController::interruptInfo() const {
  return captured_.master >> 16 | uint32_t{!captured_.isRead} << 16 | uint32_t{captured_.hasOverflown} << 24 |
         uint32_t{captured_.isNonSecure} << 31;
}
