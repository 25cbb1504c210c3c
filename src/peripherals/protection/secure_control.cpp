#include "peripherals/protection/secure_control.h"

#include "bus/bus_slave.h"
#include "bus/interconnect/attributed_region.h"
#include "peripherals/identification.h"

namespace {

constexpr uint64_t kBoardMemorySize = 0x400000;

constexpr tq::RegisterRules kBoardRules{.writes = {.place = tq::Place::AtWords}, .mustBePrivileged = true};
constexpr tq::RegisterRules kSubsystemRules{
    .writes = tq::kWords, .mustBePrivileged = true, .ignoredWriteSizes = 1 | 2};

}  // namespace

const kt::ComponentType& KALU2_SecureCtrl::type() {
  using Ctrl = KALU2_SecureCtrl;
  static const kt::ComponentType type = [] {
    auto controller = [](kt::ValueState PeripheralControl::*port, uint32_t first) {
      return [=](Ctrl& ctrl) -> kt::Port& { return ctrl.controllers_[first].*port; };
    };
    auto controllers = [](kt::ValueState PeripheralControl::*port, uint32_t first) {
      return [=](Ctrl& ctrl, uint32_t i) -> kt::Port& { return ctrl.controllers_[first + i].*port; };
    };
    auto dmaSecure = [](uint32_t channel) {
      return [=](Ctrl& ctrl) -> kt::Port& { return ctrl.dmaSecure_[channel]; };
    };
    const auto nonSecure = &PeripheralControl::nonSecureOut, privileges = &PeripheralControl::privilegesOut;
    const kt::Limits mask{0, 0xFFFF};
    const kt::Hex none{0, 4};
    const std::string qrm = "Disables support for individual bits on the QRMNSPPCEXP";
    const std::string qlt = "Disables support for individual bits on the QLTNSPPCEXP";

    kt::ComponentType type{
        .name = "KALU2_SecureCtrl",
        .description = "KALU2 Secure Control Register Block",
        .documentationFile = "src/peripherals/protection/secure_control.h",
        .parameters =
            {{"NSC_CFG_0", &Ctrl::NSC_CFG_0, false, "Whether 0x10000000..0x1FFFFFFF is non-secure-callable"},
             {"NSC_CFG_1", &Ctrl::NSC_CFG_1, false, "Whether 0x30000000..0x3FFFFFFF is non-secure-callable"},
             {"DISABLE_GATING", &Ctrl::DISABLE_GATING, false, "Disable Memory gating logic"},
             {"FLASH_BLOCK_CFG",
              &Ctrl::FLASH_BLOCK_CFG,
              kt::Hex{3},
              {0, 49},
              "Flash Block size configuration"},
             {"SRAM_BLOCK_CFG", &Ctrl::SRAM_BLOCK_CFG, kt::Hex{3}, {0, 49}, "SRAM Block size configuration"},
             {"FLASH_WATERMARK_SUPPORTED", &Ctrl::FLASH_WATERMARK_SUPPORTED, true,
              "Flash Watermark supported"},
             {"SRAM_WATERMARK_SUPPORTED", &Ctrl::SRAM_WATERMARK_SUPPORTED, true, "SRAM Watermark supported"},
             {"platform_type",
              &Ctrl::platform_type,
              0,
              {0, 4},
              "0:KALU2 ; 1:KESTR Kit ; 2:DRX-610 ; 3:VOLP ; 4:Ombra_DRX-710"},
             {"QRMPPCEXP_DIS0", &Ctrl::QRMPPCEXP_DIS0, none, mask, qrm + "0 and QRMPPPCEXP0 buses"},
             {"QRMPPCEXP_DIS1", &Ctrl::QRMPPCEXP_DIS1, none, mask, qrm + "1 and QRMPPPCEXP1 buses"},
             {"QRMPPCEXP_DIS2", &Ctrl::QRMPPCEXP_DIS2, none, mask, qrm + "2 and QRMPPPCEXP2 buses"},
             {"QRMPPCEXP_DIS3", &Ctrl::QRMPPCEXP_DIS3, none, mask, qrm + "3 and QRMPPPCEXP3 buses"},
             {"QLTPPCEXP_DIS0", &Ctrl::QLTPPCEXP_DIS0, none, mask, qlt + "0 and QLTPPPCEXP0 buses"},
             {"QLTPPCEXP_DIS1", &Ctrl::QLTPPCEXP_DIS1, none, mask, qlt + "1 and QLTPPPCEXP1 buses"},
             {"QLTPPCEXP_DIS2", &Ctrl::QLTPPCEXP_DIS2, none, mask, qlt + "2 and QLTPPPCEXP2 buses"},
             {"QLTPPCEXP_DIS3", &Ctrl::QLTPPCEXP_DIS3, none, mask, qlt + "3 and QLTPPPCEXP3 buses"}},
        .ports = {{"dbgen_out", &Ctrl::dbgen_out},
                  {"niden_out", &Ctrl::niden_out},
                  {"spiden_out", &Ctrl::spiden_out},
                  {"spniden_out", &Ctrl::spniden_out},
                  {"nsdefslv_out", &Ctrl::nsdefslv_out},
                  {"cpuwait_out", &Ctrl::cpuwait_out},
                  {"dma0_secure", dmaSecure(0)},
                  {"dma1_secure", dmaSecure(1)},
                  {"dma2_secure", dmaSecure(2)},
                  {"dma3_secure", dmaSecure(3)},
                  {"SecureErrorIRQ", &Ctrl::SecureErrorIRQ},
                  {"qltnsppcexp", 4, controllers(nonSecure, 0)},
                  {"qrmnsppc0", controller(nonSecure, 4)},
                  {"qrmnsppc1", controller(nonSecure, 5)},
                  {"qrmnsppcexp", 4, controllers(nonSecure, 8)},
                  {"qltpppcexp", 4, controllers(privileges, 0)},
                  {"qrmpppc0", controller(privileges, 4)},
                  {"qrmpppc1", controller(privileges, 5)},
                  {"qrmpppcexp", 4, controllers(privileges, 8)},
                  {"security_resp", &Ctrl::security_resp},
                  kt::ownPort<tq::Bus>("tqbus_secure_kalu2"),
                  kt::ownPort<tq::Bus>("tqbus_secure_kestr"),
                  kt::ownPort<tq::Bus>("tqbus_nonsecure_kalu2"),
                  kt::ownPort<tq::Bus>("tqbus_nonsecure_kestr"),
                  {"idau", &Ctrl::idau},
                  kt::ownPort<kt::StateSignal>("mpc_in", 32),
                  kt::ownPort<kt::StateSignal>("ppc_in", 32),
                  kt::ownPort<kt::StateSignal>("msc_in", 32),
                  kt::ownPort<kt::StateSignal>("brg_in", 32),
                  {"mpc_out", [](Ctrl& ctrl) -> kt::Port& { return ctrl.mpc_.out; }},
                  {"ppc_out", [](Ctrl& ctrl) -> kt::Port& { return ctrl.ppc_.out; }},
                  {"msc_out", [](Ctrl& ctrl) -> kt::Port& { return ctrl.msc_.out; }},
                  {"brg_out", [](Ctrl& ctrl) -> kt::Port& { return ctrl.bridge_.out; }},
                  {"filter_platform_type", &Ctrl::filter_platform_type}},
        .children = {{"busslave_s_kalu2", tq::BusSlave::type(), {{"size", 0x6000}}},
                     {"busslave_ns_kalu2", tq::BusSlave::type(), {{"size", 0x6000}}},
                     {"busslave_s_kes", tq::BusSlave::type(), {{"size", 0x6000}}},
                     {"busslave_ns_kes", tq::BusSlave::type(), {{"size", 0x6000}}},
                     {"idau_busmaster", tq::BusMaster::type()}},
        .wires = {{"tqbus_secure_kalu2", "busslave_s_kalu2.tqbus_s"},
                  {"tqbus_nonsecure_kalu2", "busslave_ns_kalu2.tqbus_s"},
                  {"tqbus_secure_kestr", "busslave_s_kes.tqbus_s"},
                  {"tqbus_nonsecure_kestr", "busslave_ns_kes.tqbus_s"},
                  {"busslave_s_kalu2.device",
                   tq::registers(kBoardRules, tq::Range{kBoardSecure, kBoardNonSecure - 1})},
                  {"busslave_ns_kalu2.device",
                   tq::registers(kBoardRules, tq::Range{kBoardNonSecure, kSubsystemSecure - 1})},
                  {"busslave_s_kes.device",
                   tq::registers(kSubsystemRules, tq::Range{kSubsystemSecure, kSubsystemNonSecure - 1})},
                  {"busslave_ns_kes.device",
                   tq::registers(kSubsystemRules,
                                 tq::Range{kSubsystemNonSecure, kSubsystemNonSecure + 0xFFF})},
                  {"idau_busmaster.tqbus_m", "idau"},
                  {&Ctrl::idauMaster_, "idau_busmaster.control"},
                  {"filter_platform_type",
                   [](const Ctrl& ctrl, const tq::TransactionAttributes*, uint64_t, bool) -> uint32_t {
                     return !ctrl.isBoard();
                   }},
                  {"mpc_in[*]", &Ctrl::inputChanged<&Ctrl::mpc_>},
                  {"mpc_in[*]", &Ctrl::inputState<&Ctrl::mpc_>},
                  {"ppc_in[*]", &Ctrl::inputChanged<&Ctrl::ppc_>},
                  {"ppc_in[*]", &Ctrl::inputState<&Ctrl::ppc_>},
                  {"msc_in[*]", &Ctrl::inputChanged<&Ctrl::msc_>},
                  {"msc_in[*]", &Ctrl::inputState<&Ctrl::msc_>}},
        .registers = registers(),
        .unlistedRegisters = identification(0x51, 0x0B),
        .make = kt::make<Ctrl>};
    type.unlistedRegisters.push_back({kBoardSecure + 0x004, "", kt::reads(&Ctrl::callableRegions)});
    return describe(std::move(type), {.in = "mem_gating_filter_in", .out = "mem_gating_filter_out"});
  }();
  return type;
}

// ---- Start and reset

void KALU2_SecureCtrl::onBuilt() {
  codeMemory_.blockConfig = FLASH_BLOCK_CFG;
  codeMemory_.hasWatermark = FLASH_WATERMARK_SUPPORTED;
  sram_.blockConfig = SRAM_BLOCK_CFG;
  sram_.hasWatermark = SRAM_WATERMARK_SUPPORTED;
}

void KALU2_SecureCtrl::onInit() { idau_.reset(idauMaster_.createTransactionGenerator()); }

void KALU2_SecureCtrl::onReset(int) {
  NSCCFG = callableRegions();
  for (PeripheralControl& controller : controllers_) {
    controller.nonSecure = controller.securePrivileges = controller.nonSecurePrivileges = 0;
  }
  // The memory protection controllers keep their interrupts over a reset, and only report changes.
  for (InterruptGroup* group : {&ppc_, &msc_, &bridge_}) group->latched = group->enabled = 0;
  codeMemory_.reset();
  sram_.reset();

  driveOutputs();
  forgetRoutes();
  reportCallable(1, NSC_CFG_0);
  reportCallable(3, NSC_CFG_1);
}

void KALU2_SecureCtrl::driveOutputs() {
  if (isBoard()) {
    dbgen_out.drive(true);
    niden_out.drive(true);
    spiden_out.drive(CTRL & kSpiden);
    spniden_out.drive(CTRL & kSpniden);
    for (uint32_t i = 0; i < 2; ++i) cpuwait_out[i].drive(CPUWAIT >> i & 1);
  }
  nsdefslv_out.drive(CTRL & kRespondsWithError);
  for (kt::Signal& channel : dmaSecure_) channel.drive(true);
  for (PeripheralControl& controller : controllers_) {
    controller.nonSecureOut.setValue(0);
    controller.privilegesOut.setValue(0);
  }
  security_resp.setValue(SECRESPCFG);
  for (InterruptGroup* group : {&mpc_, &ppc_, &msc_, &bridge_}) group->driveCombined();
}

void KALU2_SecureCtrl::writeControl(uint32_t value) {
  const uint32_t changed = CTRL ^ value;
  if (isBoard()) {
    if (changed & kSpiden) spiden_out.drive(value & kSpiden);
    if (changed & kSpniden) spniden_out.drive(value & kSpniden);
  }
  if (changed & kRespondsWithError) nsdefslv_out.drive(value & kRespondsWithError);
  CTRL = value | kDbgen | kNiden;
  forgetRoutes();
}

void KALU2_SecureCtrl::writeCpuWait(uint32_t value) {
  if (!isBoard()) return;
  for (uint32_t i = 0; i < 2; ++i) {
    if ((CPUWAIT ^ value) >> i & 1) cpuwait_out[i].drive(value >> i & 1);
  }
  CPUWAIT = value & 3;
}

void KALU2_SecureCtrl::writeSelection(uint32_t value) {
  if (value == QLTSELCTRL0) return;
  for (uint32_t channel = 0; channel < 2; ++channel) dmaSecure_[channel].drive(!(value >> (8 + channel) & 1));
  QLTSELCTRL0 = value;
  forgetRoutes();
}

void KALU2_SecureCtrl::writeResponse(uint32_t value) {
  SECRESPCFG = value;
  security_resp.setValue(SECRESPCFG);
  forgetRoutes();
}

void KALU2_SecureCtrl::writeCallable(uint32_t value) {
  const uint32_t changed = NSCCFG ^ value;
  NSCCFG = value;
  if (changed & 1) reportCallable(1, value & 1);
  if (changed & 2) reportCallable(3, value & 2);
}

void KALU2_SecureCtrl::reportCallable(uint32_t region, bool isCallable) {
  if (!idau_ || idau.doWriteAccess.isUnbound()) return;
  const uint64_t first = uint64_t{region} << 28;
  AttributedRegion message{.first = first,
                           .last = first + 0x0FFFFFFF,
                           .attributes = AttributedRegion::kValid | region |
                                         (isCallable ? AttributedRegion::kNonSecureCallable : 0)};
  idau_->writeBurst(0, &message, 3, 4);
}

void KALU2_SecureCtrl::writeDmaSecurity(uint32_t value) {
  NSMSCEXP = value;
  for (uint32_t channel = 0; channel < 4; ++channel)
    dmaSecure_[channel].drive(!(value >> (16 + channel) & 1));
}

uint32_t KALU2_SecureCtrl::maskOf(uint32_t controller) const {
  const uint32_t disabled[kControllers] = {
      QLTPPCEXP_DIS0, QLTPPCEXP_DIS1, QLTPPCEXP_DIS2, QLTPPCEXP_DIS3, ~7u, ~1u, ~0u, ~0u,
      QRMPPCEXP_DIS0, QRMPPCEXP_DIS1, QRMPPCEXP_DIS2, QRMPPCEXP_DIS3};
  return ~disabled[controller] & 0xFFFF;
}

void KALU2_SecureCtrl::writeController(uint32_t number, uint32_t PeripheralControl::*word, uint32_t value) {
  PeripheralControl& controller = controllers_[number];
  controller.*word = value & maskOf(number);
  const uint32_t nonSecure = controller.nonSecure;
  controller.nonSecureOut.setValue(nonSecure);
  // Secure software decides for secure peripherals, non-secure software for the others.
  controller.privilegesOut.setValue((controller.securePrivileges & ~nonSecure) |
                                    (controller.nonSecurePrivileges & nonSecure));
}

// ---- The interrupts

void KALU2_SecureCtrl::InterruptGroup::clear(uint32_t bits) {
  latched &= ~(bits & mask);
  driveCombined();
}

void KALU2_SecureCtrl::InterruptGroup::enable(uint32_t bits) {
  enabled = bits & mask;
  driveCombined();
}

template <KALU2_SecureCtrl::InterruptGroup KALU2_SecureCtrl::*group>
void KALU2_SecureCtrl::inputChanged(uint32_t input, kt::Signal::State state) {
  InterruptGroup& interrupts = this->*group;
  if (input + interrupts.firstBit > 31) return;
  const uint32_t bit = 1u << (input + interrupts.firstBit);
  const bool isActive = state == kt::Signal::State::Set;
  if (isActive && !(interrupts.enabled & bit)) return;
  interrupts.latched = isActive ? interrupts.latched | bit : interrupts.latched & ~bit;
  interrupts.driveCombined();
}

template <KALU2_SecureCtrl::InterruptGroup KALU2_SecureCtrl::*group>
kt::Signal::State KALU2_SecureCtrl::inputState(uint32_t input) {
  const uint64_t latched = (this->*group).latched;
  return latched >> (input + (this->*group).firstBit) & 1 ? kt::Signal::State::Set : kt::Signal::State::Clear;
}

// ---- The memories of the board

void KALU2_SecureCtrl::BoardMemory::reset() {
  control = windowFirst = index = 0;
  windowLast = 0x1E;
  update();
}

void KALU2_SecureCtrl::BoardMemory::update() {
  configure({.blockConfig = blockConfig,
             .size = kBoardMemorySize,
             .hasTable = (control & kHasTable) != 0,
             .hasWindow = control & kHasWindow && hasWatermark,
             .windowFirst = windowFirst,
             .windowLast = windowLast});
  owner_.forgetRoutes();
}

uint32_t KALU2_SecureCtrl::BoardMemory::lastIndex() const {
  const uint64_t words = kBoardMemorySize >> (blockConfig + 10);
  return static_cast<uint32_t>(words ? words - 1 : 0);
}

uint32_t KALU2_SecureCtrl::BoardMemory::readControl() const {
  return control | (hasWatermark ? kWatermarkSupported : 0);
}

void KALU2_SecureCtrl::BoardMemory::writeControl(uint32_t value) {
  control = value & (kHasTable | kHasWindow | kErrorResponse | kWriteProtected);
  update();
}

void KALU2_SecureCtrl::BoardMemory::writeWindowFirst(uint32_t value) {
  windowFirst = value & 0x00FFFFE0;
  update();
}

void KALU2_SecureCtrl::BoardMemory::writeWindowLast(uint32_t value) {
  windowLast = value | 0x1F;
  update();
}

void KALU2_SecureCtrl::BoardMemory::writeIndex(uint32_t value) {
  if (value <= lastIndex()) index = value;
}

void KALU2_SecureCtrl::BoardMemory::writeTable(uint32_t value) {
  setTableWord(index, value);
  owner_.forgetRoutes();
}
