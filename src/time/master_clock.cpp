#include "time/master_clock.h"

namespace kt {

const ComponentType& MasterClock::type() {
  static const ComponentType type{.name = "MasterClock",
                                  .description = "The source of every clock, at 1 Hz.",
                                  .exposure = Exposure::Traces,
                                  .ports = {{"clk_out", &MasterClock::clk_out}},
                                  .make = make<MasterClock>};
  return type;
}

void MasterClock::onBuilt() {
  offerClock(clk_out, source_, scheduler_);
  clk_out.getClock.addBinding([this] { return &source_; });
}

}  // namespace kt
