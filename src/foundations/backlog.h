// Counts the bytes that a socket loop has received but the simulation thread hasn't handled yet. While there
// are too many, the loop doesn't read from the peer.
#pragma once

#include <atomic>
#include <cstddef>

namespace kt {

class Backlog {
 public:
  explicit Backlog(size_t limit) : limit_(limit) {}

  // On the loop's thread:
  void add(size_t bytes) { queued_ += bytes + kTaskOverhead; }
  /// Whether reading has to pause until remove() returns true.
  bool isFull() {
    if (queued_ <= limit_) return false;
    isPaused_ = true;
    if (queued_ > limit_) return true;
    isPaused_ = false;  // the simulation thread may have missed the pause
    return false;
  }

  /// On the simulation thread. Returns true if the loop should read again.
  bool remove(size_t bytes) {
    const size_t left = queued_ -= bytes + kTaskOverhead;
    return left <= limit_ && isPaused_.exchange(false);
  }

 private:
  static constexpr size_t kTaskOverhead = 256;
  const size_t limit_;
  std::atomic<size_t> queued_ = 0;
  std::atomic<bool> isPaused_ = false;
};

}  // namespace kt
