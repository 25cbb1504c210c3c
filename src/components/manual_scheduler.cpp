#include "components/manual_scheduler.h"

#include <algorithm>
#include <utility>

namespace kt {

void ManualScheduler::advance(uint64_t ticks) {
  const uint64_t end = now_ + std::min(ticks, UINT64_MAX - now_);
  while (next_ && *next_ <= end) {
    now_ = *next_;
    next_.reset();  // it has been kept; the queue asks anew
    expire();
  }
  now_ = end;
}

std::unique_ptr<v1_scheduler::ThreadSignal> ManualScheduler::createThreadSignal(const std::string& name) {
  struct Signal final : v1_scheduler::ThreadSignal {
    explicit Signal(std::string name) : name(std::move(name)) {}
    const std::string& getName() const override { return name; }
    void notify() override {}
    const std::string name;
  };
  return std::make_unique<Signal>(name);
}

std::unique_ptr<v1_scheduler::SchedulerThread> ManualScheduler::createThread(
    const std::string& name, v1_scheduler::SchedulerRunnable& runnable) {
  struct Thread final : v1_scheduler::SchedulerThread {
    Thread(std::string name, v1_scheduler::SchedulerRunnable& runnable)
        : name(std::move(name)), runnable(runnable) {}
    const std::string& getName() const override { return name; }
    void setFrequency(v1_scheduler::FrequencySource*) override {}
    void start() override {}
    v1_scheduler::SchedulerRunnable& getRunnable() const override { return runnable; }
    const std::string name;
    v1_scheduler::SchedulerRunnable& runnable;
  };
  return std::make_unique<Thread>(name, runnable);
}

ManualSimulation::ManualSimulation() {
  registerAs<ComponentRegistry>(interfaces_, &components_);
  components_.registerComponent("scheduler", &scheduler);
}

}  // namespace kt
