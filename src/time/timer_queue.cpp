#include "time/timer_queue.h"

#include <algorithm>
#include <utility>

namespace kt {

class TimerQueue::QueuedTimer final : public v1_scheduler::Timer {
 public:
  QueuedTimer(TimerQueue& queue, std::string name, v1_scheduler::TimerCallback callback)
      : queue_(queue), name_(std::move(name)), callback_(std::move(callback)) {
    // Allocate the node of the set only once: it then moves in and out of the queue.
    Pending temporary;
    temporary.insert(this);
    node_ = temporary.extract(temporary.begin());
  }
  ~QueuedTimer() override {
    if (deleted_) *deleted_ = true;
    cancel();
  }

  const std::string& getName() const override { return name_; }
  bool isSet() const override { return node_.empty(); }
  uint64_t remaining() const override {
    if (!isSet()) return 0;
    const uint64_t now = queue_.callersTime();  // a thread that has run ahead may be past the expiry
    return due_ > now ? static_cast<uint64_t>(due_ - now) : 1;
  }

  void set(uint64_t ticks) override { start(queue_.callersTime() + Time{ticks}); }

  void cancel() override {
    if (!isSet()) return;
    removeFromQueue();
    queue_.update();
  }

 private:
  friend class TimerQueue;
  friend struct Sooner;
  using Time = unsigned __int128;  // simulated time has 64 bits, but timers can be set beyond its end

  void start(Time due) {
    removeFromQueue();
    due_ = due;
    order_ = queue_.nextOrder_++;
    queue_.pending_.insert(std::move(node_));
    queue_.update();
  }

  void removeFromQueue() {
    if (isSet()) node_ = queue_.pending_.extract(this);
  }

  void expire() {
    removeFromQueue();
    // The callback may delete its timer, but must itself exist until it returns.
    bool deleted = false;
    deleted_ = &deleted;
    v1_scheduler::TimerCallback callback = std::move(callback_);
    const Time due = due_;  // a timer that a thread has set to 0 ticks expires a little later
    const uint64_t next = callback();
    if (deleted) return;
    deleted_ = nullptr;
    callback_ = std::move(callback);
    if (next) start(due + next);
  }

  TimerQueue& queue_;
  const std::string name_;
  v1_scheduler::TimerCallback callback_;
  Pending::node_type node_;  // empty while the timer is set
  Time due_ = 0;
  uint64_t order_ = 0;
  bool* deleted_ = nullptr;
};

bool TimerQueue::Sooner::operator()(const QueuedTimer* a, const QueuedTimer* b) const {
  return a->due_ != b->due_ ? a->due_ < b->due_ : a->order_ < b->order_;
}

std::unique_ptr<v1_scheduler::Timer> TimerQueue::create(const std::string& name,
                                                        v1_scheduler::TimerCallback callback) {
  return std::make_unique<QueuedTimer>(*this, name, std::move(callback));
}

void TimerQueue::expire() {
  expected_.reset();
  expiring_ = true;
  const uint64_t newer = nextOrder_;
  while (!pending_.empty()) {
    QueuedTimer* first = *pending_.begin();
    if (first->due_ > now() || first->order_ >= newer) break;
    first->expire();
  }
  expiring_ = false;
  update();
}

void TimerQueue::update() {
  if (expiring_) return;
  std::optional<uint64_t> next;
  if (!pending_.empty() && (*pending_.begin())->due_ < UINT64_MAX)
    next = static_cast<uint64_t>((*pending_.begin())->due_);
  if (next == expected_) return;
  expected_ = next;
  expireAt(next);
}

}  // namespace kt
