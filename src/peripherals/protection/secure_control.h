// The platform's security configuration: register banks through which secure software sets up the protection
// controllers, the interrupts of those controllers, and the filter for all memory traffic.
#pragma once

#include <array>
#include <memory>

#include "bus/interconnect/gate.h"
#include "bus/masters/transaction_generator.h"
#include "bus/register_bank.h"
#include "framework/ports.h"
#include "peripherals/protection/memory_gating.h"

class KALU2_SecureCtrl final : public tq::Gate {
 public:
  static const kt::ComponentType& type();
  explicit KALU2_SecureCtrl(const kt::Creation& creation) : Gate(creation) {}

  /// The subsystem's own memory starts at 0x21000000, and has a secure alias. It is never protected here.
  void setInternalMemory(uint64_t size) { internalMemory_ = size; }

 private:
  // Where debuggers see the registers of each bank. On the bus, every bank starts at 0.
  static constexpr uint32_t kBoardSecure = 0;
  static constexpr uint32_t kBoardNonSecure = 0x10000;
  static constexpr uint32_t kSubsystemSecure = 0x1000000;
  static constexpr uint32_t kSubsystemNonSecure = 0x1001000;
  static std::vector<kt::Register> registers();

  // Bits of CTRL: the debug authentication, and the response to refused accesses.
  static constexpr uint32_t kDbgen = 1 << 0, kNiden = 1 << 1, kSpiden = 1 << 2, kSpniden = 1 << 3,
                            kRespondsWithError = 1 << 16;

  /// One of the two board memories that this block protects itself: code memory and SRAM.
  class BoardMemory final : public MemGating {
   public:
    BoardMemory(KALU2_SecureCtrl& owner, uint32_t statusBit) : owner_(owner), statusBit_(statusBit) {}
    void reset();
    void update();
    uint32_t lastIndex() const;
    uint32_t readControl() const;
    void writeControl(uint32_t value);
    void writeWindowFirst(uint32_t value);
    void writeWindowLast(uint32_t value);
    void writeIndex(uint32_t value);
    uint32_t readTable() const { return tableWord(index); }
    void writeTable(uint32_t value);
    uint32_t filter(tq::RemapRequest& request);

    uint32_t control = 0;
    uint32_t windowFirst = 0;
    uint32_t windowLast = 0;
    uint32_t index = 0;
    uint32_t blockConfig = 3;
    bool hasWatermark = true;

   private:
    // Bits of the control register.
    static constexpr uint32_t kHasTable = 1 << 0, kHasWindow = 1 << 1, kWatermarkSupported = 1 << 2,
                              kErrorResponse = 1 << 4, kWriteProtected = 1 << 5;

    Verdict judge(const Access& access, bool isBlockNonSecure) const override;
    void reportViolation(const Access&) override { owner_.reportViolation(statusBit_); }
    bool respondWithError(const Access& access) const override;

    KALU2_SecureCtrl& owner_;
    const uint32_t statusBit_;
  };

  /// The interrupts of one kind of controller. Inputs are only latched while they are enabled.
  struct InterruptGroup {
    void clear(uint32_t bits);
    void enable(uint32_t bits);
    void driveCombined() { out.drive(latched != 0); }

    uint32_t mask = 0xFFFFFFFF;  // the bits that exist in the registers
    uint32_t firstBit = 0;       // the bit of input 0
    uint32_t enabled = 0;
    uint32_t latched = 0;
    kt::Signal out = {};
  };

  /// The settings of one peripheral protection controller.
  struct PeripheralControl {
    uint32_t nonSecure = 0;
    uint32_t securePrivileges = 0;
    uint32_t nonSecurePrivileges = 0;
    kt::ValueState nonSecureOut = {};
    kt::ValueState privilegesOut = {};
  };
  // The peripheral protection controllers, in the order of their registers: four expansion controllers of the
  // QLT bus, two controllers and, after a gap, four expansion controllers of the QRM bus.
  static constexpr uint32_t kControllers = 12;

  void onBuilt() override;
  void onInit() override;
  void onReset(int level) override;
  void driveOutputs();

  // The filter
  uint32_t remap(tq::RemapRequest& request) override;
  uint32_t checkSelected(const tq::RemapRequest& request, bool isSecureAlias, uint32_t bit, bool isQrm);
  uint32_t refuse(bool withError) const { return withError ? tq::kBusError : tq::kReadAsZero; }
  bool respondsWithError() const;
  void reportViolation(uint32_t statusBit);
  void pulseError();
  bool isBoard() const { return platform_type == 0; }

  // Registers that do more than store a value
  uint32_t callableRegions() const { return uint32_t{NSC_CFG_0} | uint32_t{NSC_CFG_1} << 1; }
  void clearErrors(uint32_t value) { SecErrState &= ~value; }
  void writeControl(uint32_t value);
  void writeCpuWait(uint32_t value);
  void writeSelection(uint32_t value);
  void writeResponse(uint32_t value);
  void writeCallable(uint32_t value);
  void writeDmaSecurity(uint32_t value);
  void writeController(uint32_t controller, uint32_t PeripheralControl::*word, uint32_t value);
  uint32_t maskOf(uint32_t controller) const;
  void reportCallable(uint32_t region, bool isCallable);

  template <InterruptGroup KALU2_SecureCtrl::*group>
  void inputChanged(uint32_t input, kt::Signal::State state);
  template <InterruptGroup KALU2_SecureCtrl::*group>
  kt::Signal::State inputState(uint32_t input);

  // Parameters
  bool NSC_CFG_0 = false;
  bool NSC_CFG_1 = false;
  bool DISABLE_GATING = false;
  uint32_t platform_type = 0;
  uint64_t internalMemory_ = 0;
  uint32_t FLASH_BLOCK_CFG = 3;
  uint32_t SRAM_BLOCK_CFG = 3;
  bool FLASH_WATERMARK_SUPPORTED = true;
  bool SRAM_WATERMARK_SUPPORTED = true;
  uint32_t QRMPPCEXP_DIS0 = 0, QRMPPCEXP_DIS1 = 0, QRMPPCEXP_DIS2 = 0, QRMPPCEXP_DIS3 = 0;
  uint32_t QLTPPCEXP_DIS0 = 0, QLTPPCEXP_DIS1 = 0, QLTPPCEXP_DIS2 = 0, QLTPPCEXP_DIS3 = 0;

  // Registers of the board
  uint32_t CTRL = 0;
  uint32_t SecErrState = 0;
  uint32_t CPUWAIT = 0;
  uint32_t QLTSELCTRL0 = 0, QRMSELCTRL0 = 0;
  uint32_t QLTSAPCTRL0 = 0, QRMSAPCTRL0 = 0;
  uint32_t QLTNSAPCTRL0 = 0, QRMNSAPCTRL0 = 0;
  BoardMemory codeMemory_{*this, 0};
  BoardMemory sram_{*this, 1};

  // Registers of the subsystem
  uint32_t SECRESPCFG = 0;
  uint32_t NSCCFG = 0;
  uint32_t NSMSCEXP = 0;
  std::array<PeripheralControl, kControllers> controllers_;
  InterruptGroup mpc_{.enabled = 0xFFFFFFFF};
  InterruptGroup ppc_{.mask = 0x00F000F3};
  InterruptGroup msc_{.mask = 0xFFFF0000, .firstBit = 16};
  InterruptGroup bridge_{.mask = 0xFFFF0000};  // its inputs are never latched

  kt::Signal dbgen_out, niden_out, spiden_out, spniden_out, nsdefslv_out, SecureErrorIRQ;
  std::array<kt::Signal, 2> cpuwait_out;
  std::array<kt::Signal, 4> dmaSecure_;
  kt::ValueState security_resp;
  tq::TQBusRouterControl filter_platform_type;
  tq::Bus idau;
  tq::TransactionMasterControl idauMaster_;
  std::unique_ptr<tq::TransactionGenerator> idau_;
};
