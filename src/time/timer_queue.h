// The timers of a scheduler, behind whatever makes time pass.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "time/scheduler.h"

namespace kt {

/// Timers that expire at one time do so in the order in which they were set. Setting one allocates nothing.
class TimerQueue {
 public:
  virtual ~TimerQueue() = default;

  std::unique_ptr<v1_scheduler::Timer> create(const std::string& name, v1_scheduler::TimerCallback callback);

 protected:
  virtual uint64_t now() const = 0;
  /// What the ticks of a timer count from.
  virtual uint64_t callersTime() const = 0;
  /// Asks for a call of `expire` at this time and at no other; without a time, for none.
  virtual void expireAt(std::optional<uint64_t> time) = 0;

  /// Calls back every timer that is due. What a callback sets to 0 ticks waits for another call.
  void expire();

 private:
  class QueuedTimer;
  struct Sooner {
    bool operator()(const QueuedTimer* a, const QueuedTimer* b) const;
  };
  using Pending = std::set<QueuedTimer*, Sooner>;

  void update();

  Pending pending_;
  uint64_t settings_ = 0;  // counts them, for the order among equal times
  std::optional<uint64_t> expected_;
  bool expiring_ = false;
};

}  // namespace kt
