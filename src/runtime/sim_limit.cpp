#include "runtime/sim_limit.h"

#include <algorithm>

#include "runtime/report_handler.h"
#include "runtime/simcontroller.h"

namespace scx {

SimLimit::SimLimit(scx_simcontrol_if& controller, double seconds)
    : controller_(controller),
      ticks_(kt::secondsToTicks(std::max(seconds, 0.0), controller.get_scheduler())) {
  if (seconds <= 0) return;
  thread_ = controller.get_scheduler().createThread("$simlimit", *this);
  thread_->start();
}

void SimLimit::threadProc() {
  controller_.get_scheduler().wait(ticks_);
  controller_.get_report_handler().info("Simulation is stopping. Reason",
                                        "Simulated time has been exceeded.");
  controller_.shutdown();
}

}  // namespace scx
