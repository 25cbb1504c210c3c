// The frequency sources that clock lines carry. They form chains, which start at the master clock.
#pragma once

#include <functional>
#include <string>

#include "foundations/listeners.h"
#include "framework/ports.h"
#include "time/scheduler.h"

namespace kt {

/// A source that knows its observers, and tells them when it is destroyed.
class FrequencySourceWithObservers : public v1_scheduler::FrequencySource {
 public:
  explicit FrequencySourceWithObservers(std::string name) : name_(std::move(name)) {}
  ~FrequencySourceWithObservers() override;

  const std::string& getName() const override { return name_; }
  void addFrequencyObserver(v1_scheduler::FrequencyObserver& observer) override;
  void removeFrequencyObserver(v1_scheduler::FrequencyObserver& observer) override;
  void notifyFrequencyObservers() override;

 private:
  const std::string name_;
  Listeners<v1_scheduler::FrequencyObserver*> observers_;
  bool destroying_ = false;
};

/// The root of a chain.
class FrequencyConstant1Hz final : public FrequencySourceWithObservers {
 public:
  using FrequencySourceWithObservers::FrequencySourceWithObservers;
  double getFrequency() const override { return 1; }
  std::string getSourcePath() const override { return getName(); }
};

/// Ticks at the rate of the scheduler, which never changes.
class GlobalFrequencySource final : public v1_scheduler::FrequencySource {
 public:
  explicit GlobalFrequencySource(const v1_scheduler::SchedulerInterfaceForComponents& scheduler)
      : frequency_(1 / scheduler.getTickPeriod()) {}
  const std::string& getName() const override { return name_; }
  double getFrequency() const override { return frequency_; }
  void addFrequencyObserver(v1_scheduler::FrequencyObserver&) override {}
  void removeFrequencyObserver(v1_scheduler::FrequencyObserver&) override {}
  void notifyFrequencyObservers() override {}

 private:
  const std::string name_ = "kt.GlobalFrequencySource";
  const double frequency_;
};

/// Calls `changed` when the frequency of a source changes, and when another source takes its place, or none.
class FollowedClock final : private v1_scheduler::FrequencyObserver {
 public:
  explicit FollowedClock(std::function<void()> changed) : changed_(std::move(changed)) {}
  ~FollowedClock() override { leave(); }

  void follow(v1_scheduler::FrequencySource* source);
  v1_scheduler::FrequencySource* source() const { return source_; }  // null for none
  double frequency() const { return source_ ? source_->getFrequency() : 0; }

 private:
  void leave();
  void notifyFrequencyChanged(v1_scheduler::FrequencySource&) override { changed_(); }
  void notifyFrequencySourceDestroyed(v1_scheduler::FrequencySource&) override { follow(nullptr); }

  const std::function<void()> changed_;
  v1_scheduler::FrequencySource* source_ = nullptr;
};

/// A source with the frequency of another one, its parent, times a ratio. Without a valid parent, it stands
/// still.
class FrequencyMultiplier final : public FrequencySourceWithObservers {
 public:
  /// `recomputed` is called whenever the frequency is computed, even if it stays the same.
  FrequencyMultiplier(std::string name, std::function<void()> recomputed)
      : FrequencySourceWithObservers(std::move(name)), recomputed_(std::move(recomputed)) {}

  double getFrequency() const override { return output_; }
  double getValidFrequency() const override { return valid_ ? output_ : -1.0; }
  std::string getSourcePath() const override;

  void setParent(v1_scheduler::FrequencySource* parent) { parent_.follow(parent); }
  bool hasParent() const { return parent_.source(); }
  void setRatio(double ratio);
  /// The parent's frequency; 0 if that isn't valid.
  double getInputFrequency() const { return input_; }
  bool isValid() const { return valid_; }

 private:
  void recompute();

  const std::function<void()> recomputed_;
  FollowedClock parent_{[this] { recompute(); }};
  double ratio_ = 1;
  double input_ = 0;
  double output_ = 0;
  bool valid_ = false;
};

/// Offers a source on a clock output, and tells components about it when they are connected there.
void offerClock(ClockSignal& output, v1_scheduler::FrequencySource& source,
                v1_scheduler::SchedulerInterfaceForComponents& scheduler);
/// Tells the connected components about the source again.
void announceClock(ClockSignal& output, v1_scheduler::FrequencySource& source);

}  // namespace kt
