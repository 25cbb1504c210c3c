// The timers of the simulation, all behind one SystemC event.
#pragma once

#include <optional>
#include <systemc>

#include "runtime/scheduler/support.h"
#include "time/timer_queue.h"

namespace scx {

class Timers final : public kt::TimerQueue {
 public:
  explicit Timers(const SchedulerTraces& traces) : traces_(traces) {
    sc_core::sc_spawn_options options;
    options.spawn_method();
    options.dont_initialize();
    options.set_sensitivity(&event_);
    sc_core::sc_spawn([this] { expire(); }, sc_core::sc_gen_unique_name("timers"), &options);
  }

 private:
  uint64_t now() const override { return sc_core::sc_time_stamp().value(); }

  void expireAt(std::optional<uint64_t> time) override {
    event_.cancel();
    if (traces_(SchedulerTraces::SystemC)) trace(time);
    if (time) event_.notify(sc_core::sc_time::from_value(*time - now()));  // 0 is the next delta cycle
  }

  void trace(std::optional<uint64_t> time) const {
    constexpr Trace trace("scx::scheduler_mapping_sc_event");
    if (time) {
      trace("notify('timer_loop_event'): sc_event::notify(%llu)",
            static_cast<unsigned long long>(*time - now()));
    } else {
      trace("notify('timer_loop_event'): sc_event::cancel()");
    }
  }

  const SchedulerTraces& traces_;
  sc_core::sc_event event_;
};

}  // namespace scx
