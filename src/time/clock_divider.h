// Derives a clock from another one: its rate times `mul`, divided by `div`. The port "rate" changes the ratio
// while the simulation runs.
#pragma once

#include "time/frequency.h"
#include "time/scheduler_access.h"

namespace kt {

class ClockDivider final : public ComponentWithSchedulerAccess {
 public:
  static const ComponentType& type();
  explicit ClockDivider(const Creation& creation);
  ~ClockDivider() override;

  /// If `div` is 0, the clock stops, with a warning.
  void setRate(uint64_t mul, uint64_t div);

 private:
  void onBuilt() override;
  void onReset(int) override;
  void onTerminate() override { tracing_ = false; }
  v1_scheduler::FrequencySource* getOutput();
  void traceFrequency();

  FrequencyMultiplier output_;
  ClockSignal clk_in;
  ClockSignal clk_out;
  ClockRateControl rate;
  uint64_t mul_ = 1;
  uint64_t div_ = 1;

  bool tracing_ = true;
  EventSource<uint64_t, uint64_t, uint64_t> rateEvent_;
  EventSource<uint64_t, uint64_t, uint64_t, bool> frequencyEvent_;
};

}  // namespace kt
