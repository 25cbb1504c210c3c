#include "time/clock_timer.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "components/checkpoint.h"
#include "foundations/numbers.h"

namespace kt {

CycleTimer::CycleTimer(v1_scheduler::SchedulerInterfaceForComponents& scheduler, const std::string& name,
                       std::function<uint64_t()> expired)
    : scheduler_(scheduler),
      expired_(std::move(expired)),
      timer_(scheduler.createTimer(name, [this] { return timerExpired(); })) {}

void CycleTimer::set(uint64_t cycles) {
  left_ = cycles;
  waiting_ = false;
  const uint64_t ticks = takeStep();
  if (waiting_) {
    timer_->cancel();
  } else {
    timer_->set(ticks);
  }
}

void CycleTimer::cancel() {
  left_ = 0;
  waiting_ = false;
  timer_->cancel();
}

uint64_t CycleTimer::remaining() const {
  return waiting_ ? left_ : left_ + ticksToCycles(timer_->remaining(), frequency_, scheduler_);
}

uint64_t CycleTimer::timerExpired() {
  if (left_ == 0) {
    const uint64_t next = expired_();
    if (next == 0) return 0;  // the owner may have set the timer itself
    left_ = next;
  }
  return takeStep();
}

// Returns the scheduler ticks for as many of the remaining cycles as one setting of the timer can count.
uint64_t CycleTimer::takeStep() {
  if (left_ == 0) return 0;
  if (!hasClock() || !(frequency_ > 0)) {
    waiting_ = true;
    return 0;
  }
  const uint64_t step = std::min(left_, longestStep_);
  left_ -= step;
  return std::max<uint64_t>(1, cyclesToTicks(step, frequency_, scheduler_));
}

void CycleTimer::clockChanged() {
  if (!hasClock() || (clock_.frequency() == frequency_ && !waiting_)) return;
  const uint64_t cycles = remaining();
  const bool wasSet = isSet();
  frequency_ = clock_.frequency();
  constexpr uint64_t longest = uint64_t{1} << 62;  // in ticks; the conversion needs some room
  longestStep_ = std::max<uint64_t>(1, ticksToCycles(longest, frequency_, scheduler_));
  if (wasSet) set(cycles);
}

template <class Count>
const ComponentType& BasicClockTimer<Count>::type() {
  static const ComponentType type{.name = std::is_same_v<Count, uint32_t> ? "ClockTimer" : "ClockTimer64",
                                  .description = "Calls back when a number of clock ticks has passed.",
                                  .exposure = Exposure::Traces,
                                  .ports = {{"clk_in", &BasicClockTimer::clk_in},
                                            {"timer_callback", &BasicClockTimer::timer_callback},
                                            {"timer_control", &BasicClockTimer::timer_control}},
                                  .make = make<BasicClockTimer>};
  return type;
}

template <class Count>
BasicClockTimer<Count>::BasicClockTimer(const Creation& creation)
    : ComponentWithSchedulerAccess(creation),
      timer_(scheduler_, getName(), [this] { return timer_callback.signal(); }) {}

template <class Count>
void BasicClockTimer<Count>::onBuilt() {
  timer_callback.signal.addDefaultBinding([] { return Count{0}; });
  clk_in.setClock.addBinding([this](v1_scheduler::FrequencySource* clock) { timer_.attach(clock); });
  timer_control.set.addBinding([this](Count cycles) { set(cycles); });
  timer_control.cancel.addBinding([this] { timer_.cancel(); });
  timer_control.isSet.addBinding([this] { return timer_.isSet(); });
  timer_control.remaining.addBinding([this] { return static_cast<Count>(timer_.remaining()); });
}

template <class Count>
void BasicClockTimer<Count>::set(Count cycles) {
  if (cycles && !timer_.hasClock() && !std::exchange(hasWarned_, true)) {
    printMessage(MessageLevel::Warning, "waits forever: nothing is connected to clk_in");
  }
  timer_.set(cycles);
}

template <class Count>
void BasicClockTimer<Count>::serializeState(const char* name, cp::SerializationInterface* state) {
  std::string text = timer_.isSet() ? std::to_string(static_cast<Count>(timer_.remaining())) : "None";
  state->field(name, text);
  if (state->isSaving()) return;
  const std::optional<uint64_t> cycles = parseNumber(text);
  if (cycles && *cycles <= std::numeric_limits<Count>::max()) return timer_.set(*cycles);
  timer_.cancel();
  if (text == "None") return;
  printMessage(MessageLevel::Warning,
               "The checkpoint's timer state \"%s\" isn't a number of clock ticks: the timer is off",
               text.c_str());
}

template class BasicClockTimer<uint32_t>;
template class BasicClockTimer<uint64_t>;

}  // namespace kt
