// The root of every clock: 1 Hz, from which dividers derive the clock rates of the board.
#pragma once

#include "time/frequency.h"
#include "time/scheduler_access.h"

namespace kt {

class MasterClock final : public ComponentWithSchedulerAccess {
 public:
  static const ComponentType& type();
  explicit MasterClock(const Creation& creation) : ComponentWithSchedulerAccess(creation) {}
  ~MasterClock() override { clk_out.unbindAll(); }

 private:
  void onBuilt() override;
  void onReset(int) override { announceClock(clk_out, source_); }

  FrequencyConstant1Hz source_{getName()};
  ClockSignal clk_out;
};

}  // namespace kt
