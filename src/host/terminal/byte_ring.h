// A queue of bytes between two threads that never wait for each other.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <memory>
#include <string_view>

/// One thread pushes, another one takes. The positions only ever grow, so that each belongs to one side.
/// Memory is used as far as the bytes come: a large ring that holds little costs little.
class ByteRing {
 public:
  explicit ByteRing(size_t size) : size_(std::bit_ceil(size)), data_(new uint8_t[size_]) {}

  size_t used() const { return write_ - read_; }
  bool isEmpty() const { return used() == 0; }
  uint64_t written() const { return write_; }  // bytes since the start

  /// For the thread that pushes. False, and nothing stored, when the ring is full.
  bool push(uint8_t byte) {
    const uint64_t position = write_.load(std::memory_order_relaxed);
    if (position - read_.load(std::memory_order_acquire) == size_) return false;
    data_[position & (size_ - 1)] = byte;
    write_ = position + 1;
    return true;
  }
  /// For the thread that takes: the oldest byte, or -1.
  int pop() {
    const uint64_t position = read_.load(std::memory_order_relaxed);
    if (position == write_.load(std::memory_order_acquire)) return -1;
    const int byte = data_[position & (size_ - 1)];
    read_.store(position + 1, std::memory_order_release);
    return byte;
  }
  /// For the thread that takes: the oldest bytes, as far as they lie in one piece.
  std::string_view peek() const {
    const size_t start = read_ & (size_ - 1);
    return {reinterpret_cast<const char*>(data_.get()) + start, std::min(used(), size_ - start)};
  }
  void skip(size_t count) { read_ += count; }

 private:
  const size_t size_;
  const std::unique_ptr<uint8_t[]> data_;
  std::atomic<uint64_t> write_ = 0;
  std::atomic<uint64_t> read_ = 0;
};
