// Applies the power policy that software sets for one power domain: requests power and operating modes from
// the domain's device over its P-Channel, and reports the result to software and to the rest of the system.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "foundations/tasks.h"
#include "framework/ports.h"

/// With a static policy, the domain is in the mode that the policy names. With a dynamic one, this is the
/// lowest mode, and the device's activity and wake requests can raise it.
class PPUv1 final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  explicit PPUv1(const kt::Creation& creation)
      : WroughtComponent(creation), givenParameters_(creation.params) {}

 private:
  enum Offset : uint32_t;
  struct Row;
  static const Row kRows[];

  enum PowerMode : uint32_t {
    Off,
    OffEmulated,
    MemoryRetention,
    MemoryRetentionEmulated,
    LogicRetention,
    FullRetention,
    MemoryOff,
    FunctionalRetention,
    On,
    WarmReset,
    DebugRecovery,
    PowerModes  // their number
  };
  enum class Transition : uint32_t { Start, Pend, Resume, Accept, Deny, Unsupported, Ignored };
  enum class Line : uint32_t { Receive, Send, ReceiveWakeUp };
  enum class Lock : uint32_t { Enable, Disable, DisableOnce, Active };

  /// The modes, which have the same bits in the policy and in the status register.
  struct Modes {
    uint32_t power;
    uint32_t operating;
    bool operator==(const Modes&) const = default;
  };

  void onBuilt() override;
  void onReset(int level) override;

  // Registers
  uint32_t& at(Offset offset) { return words_[offset / 4]; }
  uint32_t readRegister(const Row& row);
  void writeRegister(const Row& row, uint32_t value);
  void store(const Row& row, uint32_t value);
  void clearInterrupts(Offset offset, uint32_t written);
  void lowerIrqWhenServed();
  void composeIdentification();
  Modes modes(Offset offset) { return {at(offset) & 0xF, at(offset) >> 16 & 0xF}; }
  void setModes(Offset offset, Modes modes);

  // The policy
  void writePolicy(uint32_t value);
  void applyPolicyFlags();
  void unlockOnce(uint32_t value);
  void evaluatePolicy();
  bool mayDescend();
  uint32_t dynamicPowerTarget();
  uint32_t dynamicOperatingTarget();
  bool request(Modes target);
  void enter(Modes target);
  void followActivity(Modes target);
  void lock();
  bool locksAt(uint32_t powerMode) const { return lockEnabled_ && powerMode <= MemoryRetentionEmulated; }

  // Inputs
  void activity(uint32_t word);
  void wakeUp(kt::Signal::State state);
  void handleActivity(uint32_t word);
  void detectEdges(uint32_t before, uint32_t now);
  uint32_t withWakeRequest(uint32_t word);
  void delayedWakeUp();

  // Outputs
  void raise(uint32_t bit);
  void raiseAdditional(uint32_t bit);
  void raiseAccepted(Modes before, Modes now);
  void raiseDenied(Modes before, Modes wanted);
  void raiseWhenAtPolicy(uint32_t powerMode);
  void statusChanged();
  void reportStatus();
  void traceKeyRegisters(std::string_view source);

  bool is_core_ppu, default_power_state_on, default_pwr_dyn_en, dynamic_off, dynamic_on, dynamic_warm_reset;
  bool use_active_signal, default_op_dyn_en, lock_support, RevD_support;
  uint32_t device_channels, func_ret, mem_off, full_ret, mem_ret, logic_ret;
  uint32_t default_op_policy, op_active_cfg, num_opmode_cfg;
  std::string revision;

  tq::RegisterBank registers_{
      *this, {.reads = tq::kWords, .writes = tq::kWords}, tq::Range::all(), {.unknown = [this](auto& access) {
        unimplemented_.fire(access.isRead, access.address);
      }}};
  kt::Signal irq, powerdown;
  kt::Value ppuhwstat;
  kt::PChannel devpactive;

  const kt::Params givenParameters_;
  std::array<uint32_t, 1024> words_{};
  uint32_t staticModes_ = 0;   // a bit for each power mode that a static policy can name
  uint32_t dynamicModes_ = 0;  // likewise for dynamic policies, and for what activity can lead to
  bool powerIsDynamic_ = false;
  bool operatingIsDynamic_ = false;
  bool waitsToDescend_ = false;
  bool lockEnabled_ = false;
  bool wasLocked_ = false;
  uint32_t activity_ = 1 << Off;  // that of the device, combined with wake requests
  uint32_t deviceActivity_ = 1 << Off;
  uint32_t wakeActivity_ = 1 << Off;
  std::optional<kt::Signal::State> wakeRequest_;
  uint32_t reportedMode_ = OffEmulated;  // no unit starts in this mode, so the first one is always reported
  bool delayedWakePending_ = false;
  kt::AsyncSignal delayedWake_{[this] { delayedWakeUp(); }};
  kt::AsyncSignal statusUpdate_{[this] { reportStatus(); }};

  kt::EventSource<uint64_t, uint32_t, std::string_view> registerRead_{
      "PPU_RegRead",
      "DISPLAY PPU Register Offset: %{REG_OFFSET} Value: %{VALUE} RegName: %{REG_NAME}.",
      {{"REG_OFFSET", "The address of the register read."},
       {"VALUE", "Read Value from the register."},
       {"REG_NAME", "The name of the register read.", 64}}};
  kt::EventSource<uint64_t, uint32_t, uint32_t, std::string_view> registerWritten_{
      "PPU_RegWrite",
      "DISPLAY PPU Register Offset: %{REG_OFFSET} Updated: From value %{VALUE} To value %{UPDATED_VALUE} RegName: %{REG_NAME}.",
      {{"REG_OFFSET", "The address of the register updated."},
       {"VALUE", "Old Value in the register."},
       {"UPDATED_VALUE", "New Value in the register."},
       {"REG_NAME", "The name of the register updated.", 64}}};
  kt::EventSource<uint64_t> writeRefused_{
      "PPU_WriteToReadOnlyRegister",
      "DISPLAY PPU Register Write to address: %{ADDR} FAILED as the register is read-only.",
      {{"ADDR", "Address of the accessed register."}}};
  kt::EventSource<uint64_t> readRefused_{
      "PPU_ReadToWriteOnlyRegister",
      "DISPLAY PPU Register Read to address: %{ADDR} FAILED as the register is write-only.",
      {{"ADDR", "Address of the accessed register."}}};
  kt::EventSource<bool, uint64_t> unimplemented_{
      "PPU_AccessToUnimplementedRegister",
      "DISPLAY PPU Register %{READ:(WRITE|READ)} to address: %{ADDR} FAILED as the register is unimplemented.",
      {{"READ", "Transaction type is read or write."}, {"ADDR", "Address of the accessed register."}}};
  kt::EventSource<uint32_t, uint32_t> wakeUpFailed_{
      "wakerequest_failed",
      "The wakerequest failed and PPU_ISR is %{PPU_ISR}, PPU_IESR is %{PPU_IESR}.",
      {{"PPU_ISR", "The value of PPU_ISR when wakerequest is failed"},
       {"PPU_IESR", "The value of PPU_IESR when wakerequest is failed"}}};
  kt::EventSource<Transition> transition_{"transition_status",
                                          "The current PPU transition status is %{STATUS}.",
                                          {{"STATUS",
                                            "The status of PPU transition",
                                            {{0, "TRANS_START"},
                                             {1, "TRANS_PEND"},
                                             {2, "TRANS_RESUME"},
                                             {3, "TRANS_ACCEPT"},
                                             {4, "TRANS_DENY"},
                                             {5, "TRANS_UNSUPPORTED"},
                                             {6, "TRANS_IGNORED"}}}}};
  kt::EventSource<Line, uint32_t> line_{
      "pactive_port_status",
      "Detected PACTIVE port signal change %{PORT_STATUS} with value %{SIG_VALUE:x}.",
      {{"PORT_STATUS",
        "The status of PPU PACTIVE port",
        {{0, "RECEIVE_SIG"}, {1, "SEND_SIG"}, {2, "RECEIVE_WAKEUP_SIG"}}},
       {"SIG_VALUE", "The value of PACTIVE signal"}}};
  kt::EventSource<Lock> lock_{
      "lock_status",
      "The current PPU OFF lock status is %{STATUS}.",
      {{"STATUS",
        "The status of PPU OFF lock",
        {{0, "LOCK_ENABLE"}, {1, "LOCK_DISABLE"}, {2, "LOCK_DISABLE_ONETIME"}, {3, "LOCK_ACTIVE"}}}}};
  kt::EventSource<std::string_view> wakeRequested_{"receive_wakerequest",
                                                   "trace the wakerequest event",
                                                   {{"Wakerequest", "PPU is receiving Wakerequest", 60}}};
  kt::EventSource<std::string_view, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t> keyRegisters_{
      "key_registers_value_when_power_state_change",
      "trace the key register value when power state may change",
      {{"Source", "", 30},
       {"PPU_PWSR", ""},
       {"PPU_PWPR", ""},
       {"PPU_IESR", ""},
       {"PPU_ISR", ""},
       {"PPU_DISR", ""}}};
};
