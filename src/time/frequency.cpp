#include "time/frequency.h"

namespace kt {

FrequencySourceWithObservers::~FrequencySourceWithObservers() {
  destroying_ = true;
  observers_.each([this](auto* observer) { observer->notifyFrequencySourceDestroyed(*this); });
}

void FrequencySourceWithObservers::addFrequencyObserver(v1_scheduler::FrequencyObserver& observer) {
  if (destroying_) return;
  observers_.remove(&observer);
  observers_.add(&observer);
}

void FrequencySourceWithObservers::removeFrequencyObserver(v1_scheduler::FrequencyObserver& observer) {
  observers_.remove(&observer);
}

void FrequencySourceWithObservers::notifyFrequencyObservers() {
  observers_.each([this](auto* observer) { observer->notifyFrequencyChanged(*this); });
}

void FollowedClock::follow(v1_scheduler::FrequencySource* source) {
  leave();
  source_ = source;
  if (source_) source_->addFrequencyObserver(*this);
  changed_();
}

void FollowedClock::leave() {
  if (source_) source_->removeFrequencyObserver(*this);
}

std::string FrequencyMultiplier::getSourcePath() const {
  return (hasParent() ? parent_.source()->getSourcePath() : "<unconnected>") + "/" + getName();
}

void FrequencyMultiplier::setRatio(double ratio) {
  if (ratio == ratio_) return;
  ratio_ = ratio;
  recompute();
}

void FrequencyMultiplier::recompute() {
  const double frequency = hasParent() ? parent_.source()->getValidFrequency() : -1.0;
  const bool valid = frequency != -1.0;
  input_ = valid ? frequency : 0;
  const double output = input_ * ratio_;
  const bool changed = output != output_ || valid != valid_;
  output_ = output;
  valid_ = valid;
  if (changed) notifyFrequencyObservers();
  recomputed_();
}

void offerClock(ClockSignal& output, v1_scheduler::FrequencySource& source,
                v1_scheduler::SchedulerInterfaceForComponents& scheduler) {
  output.rateInHz.addBinding([&source] { return source.getFrequency(); });
  output.currentTicks.addBinding([&source, &scheduler] {
    return ticksToCycles(timeOfCaller(scheduler), source.getFrequency(), scheduler);
  });
  output.portConnectionChanging().addBinding([&output] { output.setClock(nullptr); });
  output.portConnectionChanged().addBinding([&output, &source] { output.setClock(&source); });
}

void announceClock(ClockSignal& output, v1_scheduler::FrequencySource& source) {
  output.setClock(nullptr);
  output.setClock(&source);
}

}  // namespace kt
