// A queue of network frames between two threads.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

namespace kt {

/// Holds two megabytes. Frames that arrive when it is full are lost, as on any network.
class FrameQueue {
 public:
  using Frame = std::vector<uint8_t>;

  /// Whether the frame has a size that a network can carry.
  static bool isPossible(std::span<const uint8_t> frame) { return !frame.empty() && frame.size() <= 65568; }

  /// `wake` tells the reader that the queue is no longer empty. It runs on the thread that adds the frame.
  explicit FrameQueue(std::function<void()> wake) : wake_(std::move(wake)) {}

  /// Returns false if the frame is lost.
  bool push(std::span<const uint8_t> frame) {
    constexpr size_t kMost = size_t{2} << 20;
    if (!isPossible(frame)) return false;
    {
      const std::lock_guard lock(mutex_);
      if (size_ + frame.size() > kMost) return false;
      size_ += frame.size();
      frames_.emplace_back(frame.begin(), frame.end());
      if (frames_.size() > 1) return true;
    }
    wake_();
    return true;
  }
  std::vector<Frame> takeAll() {
    const std::lock_guard lock(mutex_);
    size_ = 0;
    return std::exchange(frames_, {});
  }

 private:
  const std::function<void()> wake_;
  std::mutex mutex_;
  std::vector<Frame> frames_;
  size_t size_ = 0;  // in bytes
};

}  // namespace kt
