#include "runtime/scheduler/timers.h"

#include <algorithm>

namespace scx {
namespace {

uint64_t now() { return sc_core::sc_time_stamp().value(); }

}  // namespace

class TimerQueue::QueuedTimer final : public kt::v1_scheduler::Timer {
 public:
  QueuedTimer(TimerQueue& queue, std::string name, kt::v1_scheduler::TimerCallback callback)
      : queue_(queue), name_(std::move(name)), callback_(std::move(callback)) {
    // A set's node made once and moved in and out of the queue: setting a timer allocates nothing.
    Pending cradle;
    cradle.insert(this);
    node_ = cradle.extract(cradle.begin());
  }
  ~QueuedTimer() override {
    trace(queue_.traces_, SchedulerTraces::Timers, kTitle, "~scheduler_mapping_Timer() name=%s",
          name_.c_str());
    if (alive_) *alive_ = false;
    take();
    queue_.notifyFirst();
  }

  const std::string& getName() const override { return name_; }

  void set(uint64_t ticks) override {
    trace(queue_.traces_, SchedulerTraces::Timers, kTitle, "set(ticks=%lu)=1 name=%s", ticks, name_.c_str());
    start(ticks + queue_.localTime_());
    queue_.notifyFirst();
  }

  void cancel() override {
    trace(queue_.traces_, SchedulerTraces::Timers, kTitle, "cancel() name=%s", name_.c_str());
    take();
    queue_.notifyFirst();
  }

  bool isSet() const override { return node_.empty(); }

  uint64_t remaining() const override {
    if (!isSet()) return 0;
    uint64_t left = due_ - now();
    return left - std::min(left, queue_.localTime_());
  }

 private:
  friend class TimerQueue;
  friend struct Sooner;
  static constexpr const char* kTitle = "scx::scheduler_mapping_Timer";

  void start(uint64_t ticks) {
    take();
    due_ = now() + std::min(ticks, UINT64_MAX - now());
    order_ = queue_.settings_++;
    queue_.pending_.insert(std::move(node_));
  }

  void take() {
    if (isSet()) node_ = queue_.pending_.extract(this);
  }

  void expire() {
    take();
    bool alive = true;  // the callback may delete its timer
    alive_ = &alive;
    uint64_t next = 0;
    bool sound = guarded(name_.c_str(), "method", [&] { next = callback_(); });
    if (!alive) return;
    alive_ = nullptr;
    if (!sound) callback_ = [] { return 0; };
    if (next) start(next);
  }

  TimerQueue& queue_;
  const std::string name_;
  kt::v1_scheduler::TimerCallback callback_;
  Pending::node_type node_;  // empty while the timer is set
  uint64_t due_ = 0;
  uint64_t order_ = 0;
  bool* alive_ = nullptr;
};

bool TimerQueue::Sooner::operator()(const QueuedTimer* a, const QueuedTimer* b) const {
  return a->due_ != b->due_ ? a->due_ < b->due_ : a->order_ < b->order_;
}

TimerQueue::TimerQueue(const SchedulerTraces& traces, LocalTime localTime)
    : traces_(traces), localTime_(std::move(localTime)) {
  sc_core::sc_spawn_options options;
  options.spawn_method();
  options.dont_initialize();
  options.set_sensitivity(&event_);
  sc_core::sc_spawn([this] { expire(); }, sc_core::sc_gen_unique_name("timers"), &options);
}

std::unique_ptr<kt::v1_scheduler::Timer> TimerQueue::create(const std::string& name,
                                                            kt::v1_scheduler::TimerCallback callback) {
  return std::make_unique<QueuedTimer>(*this, name, std::move(callback));
}

void TimerQueue::expire() {
  eventSet_ = false;
  expiring_ = true;
  // What a callback sets to zero ticks waits for the next delta cycle, as it would for an event.
  const uint64_t newer = settings_;
  while (!pending_.empty()) {
    QueuedTimer* first = *pending_.begin();
    if (first->due_ > now() || first->order_ >= newer) break;
    first->expire();
  }
  expiring_ = false;
  notifyFirst();
}

void TimerQueue::notifyFirst() {
  if (expiring_) return;
  if (pending_.empty()) {
    if (eventSet_) event_.cancel();
    eventSet_ = false;
    return;
  }
  uint64_t due = (*pending_.begin())->due_;
  if (eventSet_ && eventTime_ == due) return;
  event_.cancel();
  event_.notify(sc_core::sc_time::from_value(due - now()));
  eventTime_ = due;
  eventSet_ = true;
}

}  // namespace scx
