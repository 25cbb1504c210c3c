// The timers of a scheduler. Derived classes make time pass.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "time/scheduler.h"

namespace kt {

/// Timers with the same time expire in the order in which they were set. Setting one allocates no memory.
class TimerQueue {
 public:
  virtual ~TimerQueue() = default;

  std::unique_ptr<v1_scheduler::Timer> create(const std::string& name, v1_scheduler::TimerCallback callback);

 protected:
  virtual uint64_t now() const = 0;
  /// The time from which the ticks of a timer count.
  virtual uint64_t callersTime() const = 0;
  /// Must call `expire` at this time instead of the one set before; without a time, not at all.
  virtual void expireAt(std::optional<uint64_t> time) = 0;

  /// Calls back every timer that is due. If a callback sets one to 0 ticks, that waits for the next call.
  void expire();

 private:
  class QueuedTimer;
  struct Sooner {
    bool operator()(const QueuedTimer* a, const QueuedTimer* b) const;
  };
  using Pending = std::set<QueuedTimer*, Sooner>;

  void update();

  Pending pending_;
  uint64_t nextOrder_ = 0;  // orders timers with equal times
  std::optional<uint64_t> expected_;
  bool expiring_ = false;
};

}  // namespace kt
