// Protects a memory: blocks that software marks as non-secure are for non-secure accesses, all others for
// secure ones. Software sets the marks over a separate bus port, and can hold up all traffic meanwhile.
#pragma once

#include "bus/interconnect/gate.h"
#include "bus/register_bank.h"
#include "framework/ports.h"
#include "peripherals/protection/memory_gating.h"
#include "time/thread_event.h"

/// What both generations share.
class MemoryProtectionController : public tq::Gate, private MemGating {
 protected:
  using MemGating::Access;
  // Bits of CTRL.
  static constexpr uint32_t kGateRequest = 1u << 6;
  static constexpr uint32_t kGateAcknowledge = 1u << 7;
  static constexpr uint32_t kAutoIncrement = 1u << 8;
  static constexpr uint32_t kLock = 1u << 31;

  explicit MemoryProtectionController(const kt::Creation& creation) : Gate(creation) {}
  /// Adds what both generations have. `part` is the first word of the identification.
  static kt::ComponentType describe(kt::ComponentType type, uint32_t part);

  void onInit() override;
  void onReset(int level) override;

  /// Whether a parameter switches the filter off.
  virtual bool isDisabled() const = 0;
  virtual bool refusesWhileGated() const = 0;
  virtual uint32_t writableControlBits() const = 0;
  virtual uint32_t controlAfterReset() const { return kAutoIncrement; }
  virtual bool isInterruptSetLocked() const { return false; }
  virtual bool answersWithError() const = 0;
  virtual void capture(const Access& refused) = 0;
  virtual uint32_t interruptInfo() const = 0;

  void setInterrupt(bool pending);
  bool isLocked() const { return control_ & kLock; }

  uint32_t blockConfig_ = 3;
  uint32_t BLK_MAX = 0xFFFF;  // the highest index of a table word
  uint32_t control_ = kAutoIncrement;
  uint32_t interruptEnable_ = 0;
  bool interruptPending_ = false;
  struct {
    uint64_t address;
    uint32_t master;
    bool isNonSecure;
    bool isBlockNonSecure;
    bool isRead;
    bool hasOverflown;
  } captured_ = {};

 private:
  uint32_t remap(tq::RemapRequest& request) override;
  Verdict judge(const Access& access, bool isBlockNonSecure) const override {
    return access.attributes.isNonSecure() == isBlockNonSecure ? Verdict::Pass : Verdict::RefuseAndReport;
  }
  void reportViolation(const Access& access) override { capture(access); }
  bool respondWithError(const Access&) const override { return answersWithError(); }

  void writeControl(uint32_t value);
  void writeIndex(uint32_t value);
  uint32_t readTable();
  void writeTable(uint32_t value);
  void advanceIndex();
  uint32_t interruptStatus() const { return interruptPending_; }
  void clearInterrupt(uint32_t value);
  void enableInterrupt(uint32_t value);
  void raiseInterrupt(uint32_t value);
  uint32_t capturedAddress() const { return static_cast<uint32_t>(captured_.address); }
  void invalidateRegion(uint64_t) { forgetRoutes(); }

  kt::StateSignal mpc_irq;
  kt::SchedulerThreadEventControl gatingDisabled_;
  uint32_t index_ = 0;
};

class KESTR_MemoryProtectionController final : public MemoryProtectionController {
 public:
  static const kt::ComponentType& type();
  explicit KESTR_MemoryProtectionController(const kt::Creation& creation)
      : MemoryProtectionController(creation) {}

 private:
  static constexpr uint32_t kErrorResponse = 1u << 4;

  bool isDisabled() const override { return DISABLE_GATING; }
  bool refusesWhileGated() const override { return GATE_RESP; }
  uint32_t writableControlBits() const override {
    return kLock | kAutoIncrement | kGateRequest | kErrorResponse;
  }
  bool answersWithError() const override { return control_ & kErrorResponse; }
  void capture(const Access& refused) override;
  uint32_t interruptInfo() const override;

  uint32_t GATE_RESP = 0;
  bool DISABLE_GATING = false;
};

/// The second generation: an input decides how it answers refused accesses. Parameters choose whether reads
/// and writes raise the interrupt, and it reports when it has missed an access.
class KESTR3_MemoryProtectionController final : public MemoryProtectionController {
 public:
  static const kt::ComponentType& type();
  explicit KESTR3_MemoryProtectionController(const kt::Creation& creation)
      : MemoryProtectionController(creation) {}

 private:
  static constexpr uint32_t kGateResponse = 1u << 16;
  static constexpr uint32_t kGatePresent = 1u << 23;

  bool isDisabled() const override { return !GATE_PRESENT; }
  bool refusesWhileGated() const override { return control_ & kGateResponse; }
  uint32_t writableControlBits() const override;
  uint32_t controlAfterReset() const override { return kAutoIncrement | (GATE_PRESENT ? kGatePresent : 0); }
  bool isInterruptSetLocked() const override { return isLocked(); }
  bool answersWithError() const override { return securityResponse_ & 1; }
  void capture(const Access& refused) override;
  uint32_t interruptInfo() const override;

  void setSecurityResponse(uint32_t value);
  uint32_t securityResponse() const { return securityResponse_; }

  uint32_t securityResponse_ = 0;
  uint32_t initValue_ = 0;  // has no effect, but can be read back
  bool GATE_PRESENT = true;
  bool IRQ_ENABLE_RD = true;
  bool IRQ_ENABLE_WR = true;
};
