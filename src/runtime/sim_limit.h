// Ends a run after an amount of simulated time.
#pragma once

#include <memory>

#include "time/scheduler.h"

namespace scx {

class scx_simcontrol_if;

class SimLimit final : public kt::v1_scheduler::SchedulerRunnable {
 public:
  /// Nothing happens when `seconds` isn't above zero.
  SimLimit(scx_simcontrol_if& controller, double seconds);

  std::string getName() const override { return "scx::SimLimit"; }
  void threadProc() override;

 private:
  scx_simcontrol_if& controller_;
  const uint64_t ticks_;
  std::unique_ptr<kt::v1_scheduler::SchedulerThread> thread_;
};

}  // namespace scx
