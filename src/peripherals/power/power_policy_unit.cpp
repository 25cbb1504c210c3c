#include "peripherals/power/power_policy_unit.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "bus/bus_slave.h"

using kt::Signal;

enum PPUv1::Offset : uint32_t {
  PWPR = 0x000,  // policy
  PWSR = 0x008,  // status
  DISR = 0x010,  // activity of the device
  UNLK = 0x01C,
  IMR = 0x030,  // masks of the interrupts, and of the additional ones
  AIMR = 0x034,
  ISR = 0x038,
  AISR = 0x03C,
  IESR = 0x040,  // which edges of the activity raise an interrupt, two bits for each mode
  OPSR = 0x044,
  IDR0 = 0xFB0,
  IDR1 = 0xFB4,
};

struct PPUv1::Row {
  uint32_t offset;
  const char* name;
  bool isWritable;
  uint32_t bits;  // the bits that exist
  uint32_t reset = 0;
  const char* resetParameter = nullptr;  // an unlisted parameter, with which a parent can change `reset`
};

const PPUv1::Row PPUv1::kRows[] = {
    {PWPR, "PPU_PWPR", true, 0x010F110F},
    {0x004, "PPU_PMER", true, 0x1},
    {PWSR, "PPU_PWSR", false, 0x010F110F},
    {DISR, "PPU_DISR", false, 0xFF0007FF},
    {0x014, "PPU_MISR", false, 0xFFFF01},
    {0x018, "PPU_STSR", false, 0xFF},
    {UNLK, "PPU_UNLK", true, 0x1},
    {0x020, "PPU_PWCR", true, 0xFF07FFFF, 0, "ppu_pwcr_reset_value"},
    {0x024, "PPU_PTCR", true, 0x3},
    {IMR, "PPU_IMR", true, 0x3F, 0, "ppu_imr_reset_value"},
    {AIMR, "PPU_AIMR", true, 0x1F, 0, "ppu_aimr_reset_value"},
    {ISR, "PPU_ISR", true, 0xFF07FFBF},
    {AISR, "PPU_AISR", true, 0x1B},
    {IESR, "PPU_IESR", true, 0x3FFFFF},
    {OPSR, "PPU_OPSR", true, 0xFFFF},
    {0x050, "PPU_FUNRR", true, 0xFF},
    {0x054, "PPU_FULRR", true, 0xFF},
    {0x058, "PPU_MEMRR", true, 0xFF},
    {0x160, "PPU_EDTR0", true, 0xFFFFFFFF},
    {0x164, "PPU_EDTR1", true, 0xFFFF},
    {0x170, "PPU_DCDR0", true, 0xFFFFFF},
    {0x174, "PPU_DCDR1", true, 0xFFFF},
    {IDR0, "PPU_IDR0", false, 0x3FF7FFFF, 0, "ppu_idr0_reset_value"},
    {IDR1, "PPU_IDR1", false, 0x777, 0, "ppu_idr1_reset_value"},
    {0xFC8, "PPU_IIDR", false, 0xFFFFFFFF, 0x43B, "ppu_iidr_reset_value"},
    {0xFCC, "PPU_AIDR", false, 0xFF, 0x11},
    {0xFD0, "PPU_PIDR_4", false, 0xFF, 0x04},
    {0xFD4, "PPU_PIDR_5", false, 0xFF},
    {0xFD8, "PPU_PIDR_6", false, 0xFF},
    {0xFDC, "PPU_PIDR_7", false, 0xFF},
    {0xFE0, "PPU_PIDR_0", false, 0xFF, 0xB6},
    {0xFE4, "PPU_PIDR_1", false, 0xFF, 0xB0},
    {0xFE8, "PPU_PIDR_2", false, 0xFF, 0x1B},
    {0xFEC, "PPU_PIDR_3", false, 0xFF, 0x10},
    {0xFF0, "PPU_CIDR_0", false, 0xFF, 0x0D},
    {0xFF4, "PPU_CIDR_1", false, 0xFF, 0xF0},
    {0xFF8, "PPU_CIDR_2", false, 0xFF, 0x05},
    {0xFFC, "PPU_CIDR_3", false, 0xFF, 0xB1},
};

namespace {

// Bits of the policy and of the status register.
constexpr uint32_t kPowerDynamic = 1 << 8, kLock = 1 << 12, kOperatingDynamic = 1 << 24;
constexpr uint32_t kModes = 0xF000F;      // the power mode and the operating mode
constexpr uint32_t kOperatingShift = 16;  // where the operating modes start, also in activity words
// Bits of the interrupt registers.
enum Interrupt { PolicyDone, PolicyAccepted, PolicyDenied, AtPolicy = 5, Additional = 7 };
enum AdditionalInterrupt { NotSupported, DynamicAccepted, DynamicDenied, PowerDone, OperatingDone };
constexpr uint32_t kPowerInputs = 8, kOperatingInputs = 24;  // where the bits for edges start

}  // namespace

const kt::ComponentType& PPUv1::type() {
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "PPUv1",
        .description = "ZURN Power Policy Unit (PPU) architectural model",
        .version = "unreleased",
        .debugVersion = "1.0",
        .isReported = true,
        .firstParameterId = 0,
        .parameters = {{"is_core_ppu", &PPUv1::is_core_ppu, false,
                        "PPU is core_ppu type which means wake_request would wait till PPU is OFF/OFF_EMU"},
                       {"device_channels",
                        &PPUv1::device_channels,
                        0,
                        {0, 8},
                        "Number of device channels (0: P-Channel, 1-8: Q-Channels)"},
                       {"default_power_state_on", &PPUv1::default_power_state_on, false,
                        "Default power state ON"},
                       {"default_pwr_dyn_en", &PPUv1::default_pwr_dyn_en, false,
                        "Whether to enable dynamic power mode transition by default"}},
        .ports = {kt::ownPort<tq::Bus>("tqbus_s"),
                  kt::ownPort<Signal>("wakerequest"),
                  {"irq", &PPUv1::irq},
                  {"powerdown", &PPUv1::powerdown},
                  {"ppuhwstat", &PPUv1::ppuhwstat},
                  {"devpactive", &PPUv1::devpactive},
                  kt::ownPort<Signal>("reset_in")},
        .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x10000}}}},
        .wires = {{"tqbus_s", "busslave.tqbus_s"},
                  {"busslave.device", &PPUv1::registers_},
                  {"devpactive", &PPUv1::activity},
                  {"wakerequest", &PPUv1::wakeUp},
                  {"reset_in", &PPUv1::resetInput}},
        .make = kt::make<PPUv1>};
    const struct {
      const char* name;
      uint32_t PPUv1::*member;
      const char* mode;
    } support[] = {{"func_ret", &PPUv1::func_ret, "Functional Retention"},
                   {"mem_off", &PPUv1::mem_off, "Memory Off"},
                   {"full_ret", &PPUv1::full_ret, "Full Retention"},
                   {"mem_ret", &PPUv1::mem_ret, "Memory Retention"},
                   {"logic_ret", &PPUv1::logic_ret, "Logic Retention"}};
    auto addSupport = [&](const auto& row) {
      type.parameters.emplace_back(row.name, row.member, 0, kt::Limits{0, 2},
                                   std::string(row.mode) + " (0: not supported, 1: static, 2: dynamic)");
    };
    std::for_each(support, support + 4, addSupport);
    type.parameters.emplace_back("dynamic_off", &PPUv1::dynamic_off, false, "Dynamic Off");
    type.parameters.emplace_back("dynamic_on", &PPUv1::dynamic_on, false, "Dynamic On");
    addSupport(support[4]);
    const std::vector<kt::Parameter> further{
        {"dynamic_warm_reset", &PPUv1::dynamic_warm_reset, false, "Dynamic Warm Reset"},
        {"use_active_signal", &PPUv1::use_active_signal, false, "Use device-active signal"},
        {"default_op_dyn_en", &PPUv1::default_op_dyn_en, false,
         "Whether to enable operating mode dynamic transition by default"},
        {"default_op_policy", &PPUv1::default_op_policy, 0, {0, 15}, "Default operating policy"},
        {"op_active_cfg",
         &PPUv1::op_active_cfg,
         0,
         {0, 1},
         "Operating mode active configuration (0: Ladder use model, 1: Independent user model)"},
        {"num_opmode_cfg", &PPUv1::num_opmode_cfg, 0, {0, 15}, "Number of operating modes"},
        {"lock_support", &PPUv1::lock_support, true, "Whether to support OFF lock feature"},
        {"RevD_support", &PPUv1::RevD_support, false, "Whether to support Rev D locked IRQ"},
        {"revision", &PPUv1::revision, "r1p1", "Revision"}};
    type.parameters.insert(type.parameters.end(), further.begin(), further.end());
    for (const Row& row : kRows) {
      type.registers.push_back(
          {row.offset,
           row.name,
           kt::readsWrites([&row](PPUv1& ppu) { return ppu.readRegister(row); },
                           [&row](PPUv1& ppu, uint32_t value) { ppu.writeRegister(row, value); }),
           "",
           {.debuggersMayWrite = row.isWritable}});
    }
    return type;
  }();
  return type;
}

void PPUv1::onBuilt() {
  for (kt::EventSourceBase* source : std::initializer_list<kt::EventSourceBase*>{
           &registerRead_, &registerWritten_, &writeRefused_, &readRefused_, &unimplemented_, &transition_,
           &lock_, &line_, &wakeUpFailed_, &keyRegisters_, &wakeRequested_}) {
    trace.registerEventSource(*source);
  }
  composeIdentification();
}

// ---- Registers

uint32_t PPUv1::readRegister(const Row& row) {
  const uint32_t value = words_[row.offset / 4];
  registerRead_.fire(row.offset, value, row.name);
  return value;
}

void PPUv1::writeRegister(const Row& row, uint32_t value) {
  if (!row.isWritable) return writeRefused_.fire(row.offset);
  const uint32_t before = words_[row.offset / 4];
  store(row, value);
  registerWritten_.fire(row.offset, before, words_[row.offset / 4], row.name);
}

void PPUv1::store(const Row& row, uint32_t value) {
  if (row.offset == PWPR) return writePolicy(value);
  if (row.offset == ISR || row.offset == AISR) return clearInterrupts(static_cast<Offset>(row.offset), value);
  words_[row.offset / 4] = value & row.bits;
  if (row.offset == UNLK) unlockOnce(value);
  if (row.offset == IESR && !(value >> 2 * On & 3)) {
    at(ISR) &= ~(1u << (kPowerInputs + On));
    lowerIrqWhenServed();
  }
}

void PPUv1::clearInterrupts(Offset offset, uint32_t written) {
  at(offset) &= ~written;
  if (offset == AISR && !at(AISR)) at(ISR) &= ~(1u << Additional);
  lowerIrqWhenServed();
}

void PPUv1::lowerIrqWhenServed() {
  if (!at(ISR) && !at(AISR)) irq.drive(false);
}

void PPUv1::setModes(Offset offset, Modes modes) {
  at(offset) = (at(offset) & ~kModes) | modes.power | modes.operating << kOperatingShift;
}

void PPUv1::composeIdentification() {
  const bool hasPChannel = device_channels == 0;
  // In the order of their bits in the identification register.
  const struct {
    uint32_t mode;
    uint32_t bit;
    uint32_t support;  // 0: none, 1: static, 2: static and dynamic
  } kinds[] = {{Off, 0, 1u + dynamic_off},
               {MemoryRetention, 2, mem_ret},
               {LogicRetention, 4, hasPChannel * logic_ret},
               {MemoryOff, 5, mem_off},
               {FullRetention, 6, full_ret},
               {FunctionalRetention, 7, func_ret},
               {On, 8, 1u + dynamic_on},
               {WarmReset, 9, 1u + dynamic_warm_reset}};
  staticModes_ = dynamicModes_ = 0;
  auto setBits = [this](Offset offset, uint32_t value, int first, int count) {
    const uint32_t mask = (1u << count) - 1;
    at(offset) = (at(offset) & ~(mask << first)) | (value & mask) << first;
  };
  setBits(IDR0, device_channels, 0, 4);
  setBits(IDR0, num_opmode_cfg, 4, 4);
  for (const auto& [mode, bit, support] : kinds) {
    const uint32_t isStatic = support > 0, isDynamic = support > 1;
    staticModes_ |= isStatic << mode;
    dynamicModes_ |= isDynamic << mode;
    setBits(IDR0, isStatic, 8 + bit, 1);
    setBits(IDR0, isDynamic, 20 + bit, 1);
  }
  setBits(IDR1, lock_support, 2, 1);
  setBits(IDR1, op_active_cfg, 10, 1);
}

void PPUv1::onReset(int) {
  for (const Row& row : kRows) {
    uint32_t value = row.reset;
    if (row.resetParameter) givenParameters_[row.resetParameter].getUInt32(value);
    words_[row.offset / 4] = value & row.bits;
  }
  at(IMR) |= 0x3F & ~(1u << PolicyDone | 1u << PolicyDenied);
  at(AIMR) |= 0x1F & ~(1u << NotSupported);
  irq.drive(false);
  composeIdentification();
  powerIsDynamic_ = default_pwr_dyn_en;
  operatingIsDynamic_ = default_op_dyn_en;
  waitsToDescend_ = wasLocked_ = lockEnabled_ = false;
  reportedMode_ = OffEmulated;
  setModes(PWPR, {default_power_state_on ? On : Off, default_op_policy});
  at(PWPR) |= default_pwr_dyn_en * kPowerDynamic | default_op_dyn_en * kOperatingDynamic;
  powerdown.drive(!default_power_state_on);
  if (default_power_state_on) evaluatePolicy();
}

// ---- The policy

void PPUv1::writePolicy(uint32_t value) {
  const uint32_t supported = value & kPowerDynamic ? dynamicModes_ : staticModes_;
  if (!(supported >> (value & 0xF) & 1) || (value >> kOperatingShift & 0xF) > num_opmode_cfg) {
    transition_.fire(Transition::Unsupported);
    return raiseAdditional(NotSupported);
  }
  at(PWPR) = value & (kModes | kPowerDynamic | kLock | kOperatingDynamic);
  applyPolicyFlags();
  evaluatePolicy();
  statusChanged();
  traceKeyRegisters("doPWPRWrite(chk passed)");
}

void PPUv1::applyPolicyFlags() {
  if (waitsToDescend_) {
    const bool isSuperseded = at(PWPR) & kPowerDynamic && !powerIsDynamic_ &&
                              modes(PWSR).power > modes(PWPR).power && !mayDescend();
    if (!isSuperseded) return;
    waitsToDescend_ = false;
  }
  constexpr uint32_t kDynamic = kPowerDynamic | kOperatingDynamic;
  at(PWSR) = (at(PWSR) & ~kDynamic) | (at(PWPR) & kDynamic);
  powerIsDynamic_ = at(PWPR) & kPowerDynamic;
  operatingIsDynamic_ = at(PWPR) & kOperatingDynamic;
  lockEnabled_ = lock_support && powerIsDynamic_ && at(PWPR) & kLock;
  if (lockEnabled_) {
    lock_.fire(Lock::Enable);
    if (locksAt(modes(PWSR).power)) lock();
  } else {
    wasLocked_ = at(PWSR) & kLock;
    at(PWSR) &= ~kLock;
    lock_.fire(Lock::Disable);
  }
}

void PPUv1::lock() {
  wasLocked_ = at(PWSR) & kLock;
  at(PWSR) |= kLock;
  lock_.fire(Lock::Active);
}

void PPUv1::unlockOnce(uint32_t value) {
  if (!(value & 1)) return;
  wasLocked_ = at(PWSR) & kLock;
  at(PWSR) &= ~kLock;
  evaluatePolicy();
  lock_.fire(Lock::DisableOnce);
  statusChanged();
}

void PPUv1::evaluatePolicy() {
  transition_.fire(Transition::Start);
  const Modes now = modes(PWSR), policy = modes(PWPR);
  Modes target = policy;
  if (powerIsDynamic_) {
    target.power = dynamicPowerTarget();
  } else if (now.power > policy.power && !mayDescend()) {
    transition_.fire(Transition::Pend);
    waitsToDescend_ = true;
    return;
  }
  if (operatingIsDynamic_) target.operating = dynamicOperatingTarget();
  if (at(PWSR) & kLock) {
    if (target.operating == now.operating) {
      if (!wasLocked_) raise(AtPolicy);
      return;
    }
    target.power = now.power;
  }
  if (now.power == Off && target.power == Off) {
    setModes(PWSR, target);
    transition_.fire(Transition::Ignored);
    return;
  }
  if (request(target)) {
    enter(target);
    raiseAccepted(now, target);
    transition_.fire(Transition::Accept);
    if (!waitsToDescend_ && !powerIsDynamic_ && at(PWPR) & kPowerDynamic) {
      at(PWSR) |= kPowerDynamic;
      powerIsDynamic_ = true;
    }
  } else {
    setModes(PWPR, {powerIsDynamic_ ? policy.power : now.power,
                    operatingIsDynamic_ ? policy.operating : now.operating});
    if (locksAt(now.power)) lock();
    raiseDenied(now, target);
    transition_.fire(Transition::Deny);
  }
}

/// Whether the device's activity lets a static policy lead to a lower mode.
bool PPUv1::mayDescend() {
  const uint32_t now = modes(PWSR).power, policy = modes(PWPR).power;
  const uint32_t active = activity_ & ((1u << PowerModes) - 1);
  const uint32_t above = active >> (now + 1) << (now + 1);
  const uint32_t between = (active & ~above) >> (policy + 1);
  return !(above & staticModes_) && !between;
}

uint32_t PPUv1::dynamicPowerTarget() {
  const uint32_t highest = std::bit_width(activity_ & dynamicModes_);
  return std::max(modes(PWPR).power, highest ? highest - 1 : 0);
}

uint32_t PPUv1::dynamicOperatingTarget() {
  const uint32_t active = activity_ >> kOperatingShift & 0xFF;
  const uint32_t wanted = op_active_cfg ? active & 0xF : std::bit_width(active);
  return std::max(modes(PWPR).operating, wanted);
}

bool PPUv1::request(Modes target) {
  if (target == modes(PWSR)) return true;
  const uint32_t word = target.power | target.operating << 4;
  line_.fire(Line::Send, word);
  return devpactive.prequest(word) == kt::PChannel::presp_t::Accept;
}

void PPUv1::enter(Modes target) {
  const uint32_t before = modes(PWSR).power;
  setModes(PWSR, target);
  if (locksAt(target.power)) lock();
  if (target.power == before) return;
  if (target.power == Off) powerdown.drive(true);
  if (target.power == On) powerdown.drive(false);
}

/// Requests `target`, the mode that a dynamic policy and the device's activity lead to.
void PPUv1::followActivity(Modes target) {
  const uint32_t before = modes(PWSR).power;
  transition_.fire(Transition::Start);
  if (request(target)) {
    enter(target);
    raiseAdditional(DynamicAccepted);
    raiseWhenAtPolicy(target.power);
    transition_.fire(Transition::Accept);
  } else {
    raiseAdditional(DynamicDenied);
    if (locksAt(before)) lock();
    transition_.fire(Transition::Deny);
  }
}

// ---- Activity and wake requests

void PPUv1::activity(uint32_t word) {
  deviceActivity_ = word;
  handleActivity(withWakeRequest(word));
}

/// A core's unit holds a wake request back until the core is off.
uint32_t PPUv1::withWakeRequest(uint32_t word) {
  return is_core_ppu && modes(PWSR).power >= MemoryRetention ? word : word | wakeActivity_;
}

void PPUv1::handleActivity(uint32_t word) {
  line_.fire(Line::Receive, word);
  const uint32_t before = std::exchange(activity_, word);
  at(DISR) = (word >> kOperatingShift & 0xFF) << 24 | (word & 0x3FE);
  if (!powerIsDynamic_ && waitsToDescend_) {
    transition_.fire(Transition::Resume);
    waitsToDescend_ = false;
    evaluatePolicy();
  } else if ((powerIsDynamic_ || operatingIsDynamic_) && !(at(PWSR) & kLock)) {
    const Modes now = modes(PWSR);
    followActivity({powerIsDynamic_ ? dynamicPowerTarget() : now.power,
                    operatingIsDynamic_ ? dynamicOperatingTarget() : now.operating});
  }
  detectEdges(before, word);
  statusChanged();
  traceKeyRegisters("handle_pactive");
}

void PPUv1::detectEdges(uint32_t before, uint32_t now) {
  const struct {
    Offset selection;
    uint32_t input, count, firstInterrupt;
  } groups[] = {{IESR, 0, 10, kPowerInputs}, {OPSR, kOperatingShift, 8, kOperatingInputs}};
  const uint32_t risen = now & ~before, fallen = before & ~now;
  for (const auto& [selection, input, count, firstInterrupt] : groups) {
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t edges = (risen >> (input + i) & 1) | (fallen >> (input + i) & 1) << 1;
      if (!(at(selection) >> 2 * i & edges)) continue;
      at(ISR) |= 1u << (firstInterrupt + i);
      irq.drive(true);
    }
  }
}

void PPUv1::wakeUp(Signal::State state) {
  if (std::exchange(wakeRequest_, state) == state) return;
  const bool isRequested = state == Signal::State::Set;
  wakeRequested_.fire(isRequested ? "Set" : "CLR");
  wakeActivity_ = isRequested ? 1 << On : 1 << Off;
  if (!isRequested) return handleActivity(deviceActivity_ | wakeActivity_);
  line_.fire(Line::ReceiveWakeUp, 1);
  handleActivity(withWakeRequest(deviceActivity_));
  if (modes(PWSR).power != On) wakeUpFailed_.fire(at(ISR), at(IESR));
}

void PPUv1::delayedWakeUp() {
  if (modes(PWSR).power < MemoryRetention) handleActivity(wakeActivity_ | deviceActivity_);
  if (modes(PWSR).power < MemoryRetention) {
    wakeUpFailed_.fire(at(ISR), at(IESR));
  } else {
    statusUpdate_.raise();
  }
  delayedWakePending_ = false;
}

// ---- Interrupts and the status output

void PPUv1::raise(uint32_t bit) {
  if (at(IMR) >> bit & 1) return;
  at(ISR) |= 1u << bit;
  irq.drive(true);
}

void PPUv1::raiseAdditional(uint32_t bit) {
  if (at(AIMR) >> bit & 1) return;
  if (bit != DynamicDenied) at(AISR) |= 1u << bit;  // a denial has no bit there
  at(ISR) |= 1u << Additional;
  irq.drive(true);
}

void PPUv1::raiseAccepted(Modes before, Modes now) {
  const Modes policy = modes(PWPR);
  const bool powerChanged = before.power != now.power, operatingChanged = before.operating != now.operating;
  const bool power = !powerIsDynamic_ && powerChanged, operating = !operatingIsDynamic_ && operatingChanged;
  const bool powerDone = power && now.power == policy.power;
  const bool operatingDone = operating && now.operating == policy.operating;
  if (powerDone || operatingDone) raise(PolicyDone);
  if (powerDone) raiseAdditional(PowerDone);
  if (operatingDone) raiseAdditional(OperatingDone);
  if (power || operating) raise(PolicyAccepted);
  if ((powerIsDynamic_ && powerChanged) || (operatingIsDynamic_ && operatingChanged)) {
    raiseAdditional(DynamicAccepted);
    raiseWhenAtPolicy(now.power);
  }
}

void PPUv1::raiseWhenAtPolicy(uint32_t powerMode) {
  if (RevD_support && !locksAt(powerMode)) return;
  if (powerIsDynamic_ && powerMode == modes(PWPR).power) raise(AtPolicy);
}

void PPUv1::raiseDenied(Modes before, Modes wanted) {
  const bool powerChanges = before.power != wanted.power,
             operatingChanges = before.operating != wanted.operating;
  const bool power = !powerIsDynamic_ && powerChanges, operating = !operatingIsDynamic_ && operatingChanges;
  if (power || operating) raise(PolicyDone);
  if (power) raiseAdditional(PowerDone);
  if (operating) raiseAdditional(OperatingDone);
  if (power || operating) raise(PolicyDenied);
  if ((powerIsDynamic_ && powerChanges) || (operatingIsDynamic_ && operatingChanges))
    raiseAdditional(DynamicDenied);
}

void PPUv1::statusChanged() {
  if (modes(PWSR).power != reportedMode_) statusUpdate_.raise();
  const bool isHeldBack = is_core_ppu && wakeActivity_ == 1 << On && modes(PWSR).power < MemoryRetention;
  if (isHeldBack && !std::exchange(delayedWakePending_, true)) delayedWake_.raise();
}

void PPUv1::reportStatus() {
  const uint32_t mode = modes(PWSR).power;
  if (std::exchange(reportedMode_, mode) != mode) ppuhwstat.setValue(1u << mode);
}

void PPUv1::traceKeyRegisters(std::string_view source) {
  keyRegisters_.fire(source, at(PWSR), at(PWPR), at(IESR), at(ISR), at(DISR));
}
