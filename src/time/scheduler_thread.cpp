#include "time/scheduler_thread.h"

namespace kt {

class SchedulerThread::Thread final : private v1_scheduler::SchedulerRunnable {
 public:
  Thread(SchedulerThread& owner, uint32_t id, void* data, uint64_t stackSize)
      : owner_(owner),
        id_(id),
        data_(data),
        stackSize_(stackSize),
        thread_(owner.scheduler_.createThread(owner.relativeInstancePath(), *this)) {
    thread_->start();
  }
  bool isFinished() const { return finished_; }

 private:
  std::string getName() const override { return owner_.relativeInstancePath(); }
  std::optional<uint64_t> getThreadProperty(v1_scheduler::ThreadProperty property) const override {
    if (property == v1_scheduler::ThreadProperty::StackSize) return stackSize_;
    return {};
  }
  void threadProc() override {
    owner_.waitTicks(0);  // so that the platform is complete when the owner's work begins
    if (!owner_.control.threadProc.isUnbound()) owner_.control.threadProc(id_, data_);
    finished_ = true;
  }

  SchedulerThread& owner_;
  const uint32_t id_;
  void* const data_;
  const uint64_t stackSize_;
  bool finished_ = false;
  const std::unique_ptr<v1_scheduler::SchedulerThread> thread_;
};

const ComponentType& SchedulerThread::type() {
  using T = SchedulerThread;
  static const ComponentType type{
      .name = "SchedulerThread",
      .description = "A SchedulerThread instance represents a co-routine thread in the simulation.",
      .kind = "Other",
      .ports = {{"clk_in", &T::clk_in}, {"control", &T::control}},
      .make = make<T>};
  return type;
}

SchedulerThread::SchedulerThread(const Creation& creation)
    : ComponentWithSchedulerAccess(creation), clockChanged_(scheduler_.createThreadSignal(getName())) {
  clk_in.setClock.addBinding([this](v1_scheduler::FrequencySource* clock) { clock_.follow(clock); });
  control.waitTicks.addBinding(this, &SchedulerThread::waitTicks);
  control.setupThread.addBinding(this, &SchedulerThread::setupThread);
}

SchedulerThread::~SchedulerThread() = default;

void SchedulerThread::waitTicks(uint64_t ticks) {
  if (ticks > 0 && !clock_.source() && !std::exchange(hasWarned_, true))
    printMessage(MessageLevel::Warning, "doesn't wait: nothing is connected to clk_in");
  // Without this, a thread that waits again and again would keep simulated time from passing.
  while (ticks > 0 && clock_.source() && !(clock_.frequency() > 0)) scheduler_.wait(*clockChanged_);
  scheduler_.wait(clock_.source() ? cyclesToTicks(ticks, clock_.frequency(), scheduler_) : 0);
  forgetFinished();
}

void SchedulerThread::setupThread(uint32_t id, void* data, const SchedulerThreadParameters* parameters) {
  constexpr uint64_t stackSize = 2 << 20;  // listeners to the owner's bus accesses use it, too
  threads_.push_back(
      std::make_unique<Thread>(*this, id, data, parameters ? parameters->stackSize : stackSize));
  forgetFinished();
}

/// Deletes the threads that have ended: they can't do it themselves.
void SchedulerThread::forgetFinished() {
  std::erase_if(threads_, [](const auto& thread) { return thread->isFinished(); });
}

}  // namespace kt
