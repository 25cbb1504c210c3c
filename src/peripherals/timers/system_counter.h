// The system's counter: one 64-bit count that software reads, and that wakes timers and watchdogs.
#pragma once

#include <cstdint>
#include <set>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/ports.h"

/// The count isn't kept but worked out from a timer that runs out when the count does. Whoever is connected
/// asks for a call at a certain count.
class MemoryMappedCounterModule final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kReadFrame = 0x1000;  // where its registers stand in the table
  static constexpr uint64_t kFull = ~uint64_t{0};
  static constexpr uint32_t kUnscaled = 1 << 24;
  enum Control : uint32_t { Enable = 1 << 0, Scale = 1 << 2 };

  void onBuilt() override;
  void serialize(cp::SerializationInterface& state);
  void onReset(int level) override;

  uint64_t count();
  bool isRunning() const { return control_ & Enable; }
  void writeControl(uint32_t value);
  void start();
  void stop();
  uint64_t readCount() { return count(); }
  uint32_t readCountHigh() { return static_cast<uint32_t>(count() >> 32); }
  void writeCount(uint64_t value);
  void writeCountHigh(uint32_t value);
  void writeScale(uint32_t value);

  uint64_t overflow();
  void request(uint64_t count);
  uint64_t wakeUp();
  uint64_t untilNext();
  void setWakeUp();

  static kt::RegisterAccess identification(uint32_t MemoryMappedCounterModule::*word, int byte);

  bool non_arch_start_at_default;
  uint32_t base_frequency;
  uint32_t cntcidr0123_C, cntpidr0123_C, cntpidr4567_C;
  uint32_t cntcidr0123_R, cntpidr0123_R, cntpidr4567_R;
  bool has_counter_scaling;

  tq::RegisterBank controlFrame_{*this, {.writeSizes = 4 | 8}, tq::Range{0, kReadFrame - 1}};
  tq::RegisterBank readFrame_{*this,
                              {.readSizes = ~0u, .writeSizes = 0, .mustBeAligned = false},
                              tq::Range{kReadFrame, 2 * kReadFrame - 1}};
  kt::CounterInterface cntvalueb;
  kt::TimerControl64 overflowTimer_, wakeUpTimer_;

  uint32_t control_ = 0;
  uint32_t status_ = 0;
  uint32_t frequency_ = 0;
  uint32_t scale_ = 0;
  uint32_t activeScale_ = kUnscaled;
  uint64_t stoppedAt_ = 0;
  uint64_t atLeast_ = 0;  // a timer that was woken never sees a count before its own
  std::set<uint64_t> wakeUps_;
  bool waking_ = false;
};
