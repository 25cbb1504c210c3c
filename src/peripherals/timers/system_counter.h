// The system's counter: one 64-bit count that software reads, and that wakes timers and watchdogs.
#pragma once

#include <cstdint>
#include <string_view>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "components/view/records.h"
#include "framework/ports.h"
#include "peripherals/ports.h"
#include "peripherals/timers/diagnostics.h"

/// The count isn't stored, but computed from a timer that expires when the count overflows. Connected
/// components request a call at a certain count. The timers follow simulated time or the host's clock.
class MemoryMappedCounterModule final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  using Status = eslapi::KUMOReturn_t;
  static constexpr uint32_t kReadFrame = 0x1000;  // where its registers start in the table
  static constexpr uint64_t kFull = ~uint64_t{0};
  static constexpr uint32_t kUnscaled = 1 << 24;
  enum Control : uint32_t { Enable = 1 << 0, Scale = 1 << 2, BaseFrequency = 1 << 8 };

  /// The next count at which a connected component wants to be called, and the timer for it.
  struct WakeUp {
    kt::SlaveConnector<void()> kt::CounterInterface::*call;
    kt::TimerControl64 timer = {};
    uint64_t count = kFull;  // which is never reached
  };

  void onBuilt() override;
  void serialize(cp::SerializationInterface& state);
  void onReset(int level) override;

  // Registers
  static std::vector<kt::Register> registers();
  tq::Tx_Result checkControlAccess(const tq::RegisterRequest& access) const;
  tq::Tx_Result checkReadAccess(const tq::RegisterRequest& access) const;
  void writeControl(uint32_t value);
  Status writeCount(uint64_t value);
  Status writeCountHigh(uint32_t value);
  Status writeScale(uint32_t value);
  void writeFrequency(uint32_t value);
  bool refusesWhileRunning(std::string_view reason);

  // The count
  uint64_t count();
  bool isRunning() const { return control_ & Enable; }
  void start();
  void stop();
  uint64_t overflow();

  // Calls
  void request(WakeUp& wakeUp, uint64_t at);
  void setTimer(WakeUp& wakeUp);
  uint64_t expired(WakeUp& wakeUp);
  void call(const WakeUp& wakeUp);

  bool non_arch_start_at_default;
  uint32_t base_frequency;
  bool use_real_time;
  uint32_t non_arch_fixed_frequency;
  uint32_t cntcidr0123_C, cntpidr0123_C, cntpidr4567_C;
  uint32_t cntcidr0123_R, cntpidr0123_R, cntpidr4567_R;
  bool readonly_is_WI;
  bool has_counter_scaling;
  Diagnostics diagnostics_{*this};

  tq::RegisterBank controlFrame_{
      *this,
      {.reads = {.sizes = 1 | 2 | 4 | 8}, .writes = {.sizes = 4 | 8}},
      tq::Range{0, kReadFrame - 1},
      {.before = [this](const tq::RegisterRequest& access) { return checkControlAccess(access); }}};
  tq::RegisterBank readFrame_{
      *this,
      {.reads = tq::kAnyAccess},
      tq::Range{kReadFrame, 2 * kReadFrame - 1},
      {.before = [this](const tq::RegisterRequest& access) { return checkReadAccess(access); }}};
  kt::CounterInterface cntvalueb;
  kt::Value_64 realTimeRate_;
  kt::TimerControl64 overflowTimer_;

  uint32_t control_ = 0;
  uint32_t status_ = 0;
  uint32_t frequency_ = 0;
  uint32_t scale_ = 0;
  uint32_t activeScale_ = kUnscaled;
  uint64_t scaledFrom_ = 0;  // the count when the scale took effect
  uint64_t stoppedAt_ = 0;
  uint64_t lowestCount_ = 0;  // the lowest count to show: whoever is called must see the requested count
  WakeUp signal_{&kt::CounterInterface::signalUpdate};
  WakeUp event_{&kt::CounterInterface::eventUpdate};

  kt::EventSource<std::string_view> unknownBehaviour_{
      "ArchMsg.Warning.UnknownBehaviour",
      "Behaviour is architecturally UNKNOWN.\nDISPLAY UNKNOWN behaviour triggered due to %{REASON}",
      {{"REASON", "The reason for the UNKNOWN behaviour", 64}}};
};
