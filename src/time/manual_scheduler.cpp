#include "time/manual_scheduler.h"

#include <algorithm>
#include <semaphore>
#include <thread>
#include <utility>

namespace kt {

/// Has a host thread of its own, which runs only while the scheduler waits for it.
class ManualScheduler::Thread final : public v1_scheduler::SchedulerThread {
 public:
  Thread(ManualScheduler& scheduler, std::string name, v1_scheduler::SchedulerRunnable& runnable)
      : scheduler_(scheduler),
        name_(std::move(name)),
        runnable_(runnable),
        wakeUp_(scheduler.create(name_, [this] { return run(), 0; })) {
    scheduler_.threads_.push_back(this);
  }
  ~Thread() override {
    ends_ = true;
    if (host_.joinable()) run();
    if (host_.joinable()) host_.join();
    std::erase(scheduler_.threads_, this);
  }

  const std::string& getName() const override { return name_; }
  void setFrequency(v1_scheduler::FrequencySource*) override {}
  void start() override {
    if (!std::exchange(started_, true)) wakeAfter(0);
  }
  v1_scheduler::SchedulerRunnable& getRunnable() const override { return runnable_; }

  void wakeAfter(uint64_t ticks) { wakeUp_->set(ticks); }
  /// For the thread itself: returns when it has been woken.
  void sleep() {
    sleeps_.release();
    runs_.acquire();
    if (ends_) throw Ended();
  }

  const v1_scheduler::ThreadSignal* awaited = nullptr;

 private:
  struct Ended {};

  void run() {
    if (finished_) return;
    Thread* const before = std::exchange(scheduler_.current_, this);
    if (!host_.joinable()) host_ = std::thread([this] { runBody(); });
    runs_.release();
    sleeps_.acquire();
    scheduler_.current_ = before;
  }
  void runBody() {
    runs_.acquire();
    try {
      runnable_.threadProc();
    } catch (const Ended&) {
    }
    finished_ = true;
    sleeps_.release();
  }

  ManualScheduler& scheduler_;
  const std::string name_;
  v1_scheduler::SchedulerRunnable& runnable_;
  const std::unique_ptr<v1_scheduler::Timer> wakeUp_;
  std::binary_semaphore runs_{0}, sleeps_{0};
  bool started_ = false, ends_ = false, finished_ = false;
  std::thread host_;
};

class ManualScheduler::Signal final : public v1_scheduler::ThreadSignal {
 public:
  Signal(ManualScheduler& scheduler, std::string name) : scheduler_(scheduler), name_(std::move(name)) {}
  const std::string& getName() const override { return name_; }
  void notify() override {
    for (Thread* thread : scheduler_.threads_) {
      if (thread->awaited != this) continue;
      thread->awaited = nullptr;
      thread->wakeAfter(0);
    }
  }

 private:
  ManualScheduler& scheduler_;
  const std::string name_;
};

void ManualScheduler::advance(uint64_t ticks) {
  const uint64_t end = now_ + std::min(ticks, UINT64_MAX - now_);
  while (next_ && *next_ <= end) {
    now_ = *next_;
    next_.reset();  // this one is served; the queue asks for the next
    expire();
  }
  now_ = end;
}

std::unique_ptr<v1_scheduler::ThreadSignal> ManualScheduler::createThreadSignal(const std::string& name) {
  return std::make_unique<Signal>(*this, name);
}

std::unique_ptr<v1_scheduler::SchedulerThread> ManualScheduler::createThread(
    const std::string& name, v1_scheduler::SchedulerRunnable& runnable) {
  return std::make_unique<Thread>(*this, name, runnable);
}

v1_scheduler::SchedulerThread* ManualScheduler::getCurrentThread() const { return current_; }

void ManualScheduler::wait(uint64_t ticks) {
  if (!current_) return advance(ticks);
  Thread& thread = *std::exchange(current_, nullptr);  // so that its ticks count from simulated time
  thread.wakeAfter(ticks);
  thread.sleep();
}

void ManualScheduler::wait(v1_scheduler::ThreadSignal& signal) {
  if (!current_) return;
  current_->awaited = &signal;
  current_->sleep();
}

ManualSimulation::ManualSimulation() {
  registerAs<ComponentRegistry>(interfaces_, &components_);
  components_.registerComponent("scheduler", &scheduler);
}

}  // namespace kt
