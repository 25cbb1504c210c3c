// A queue of bytes between two threads that never wait for each other.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>
#include <utility>

/// One thread pushes, another one takes. Positions only grow, and each is changed by one side only. Memory is
/// allocated in blocks as needed: a large queue that contains little needs little.
class ByteQueue {
 public:
  explicit ByteQueue(size_t size) : size_(size) {}
  ~ByteQueue() { skip(used()); }  // destroying the blocks recursively could overflow the stack

  size_t used() const { return write_ - read_; }
  bool isEmpty() const { return used() == 0; }
  uint64_t written() const { return write_; }  // bytes since the start

  /// For the thread that pushes. Stores what there is room for, and returns how many bytes that is. The other
  /// thread gets them all at once: on a serial line, a pause between two bytes can end a message.
  size_t push(std::string_view bytes) {
    uint64_t position = write_.load(std::memory_order_relaxed);
    const size_t room = size_ - (position - read_.load(std::memory_order_acquire));
    bytes = bytes.substr(0, room);
    for (const char byte : bytes) {
      last_->bytes[position % kBlock] = byte;
      if (++position % kBlock == 0) {  // the other thread continues there after this byte
        last_->next = std::make_unique_for_overwrite<Block>();
        last_ = last_->next.get();
      }
    }
    write_ = position;
    return bytes.size();
  }

  // For the thread that takes.

  /// The oldest byte, or -1.
  int pop() {
    const std::string_view bytes = peek();
    if (bytes.empty()) return -1;
    const int byte = static_cast<uint8_t>(bytes[0]);
    skip(1);
    return byte;
  }
  /// The oldest bytes, up to the end of their block.
  std::string_view peek() const {
    const size_t start = read_ % kBlock;
    return {first_->bytes + start, std::min(used(), kBlock - start)};
  }
  void skip(size_t count) {
    uint64_t position = read_;
    for (const uint64_t end = position + count; position < end;) {
      position += std::min(end - position, kBlock - position % kBlock);
      if (position % kBlock == 0) first_ = std::move(first_->next);
    }
    read_ = position;
  }

 private:
  static constexpr uint64_t kBlock = 16384;
  struct Block {
    char bytes[kBlock];
    std::unique_ptr<Block> next;
  };

  const size_t size_;
  std::unique_ptr<Block> first_ = std::make_unique_for_overwrite<Block>();  // for the thread that takes
  Block* last_ = first_.get();                                              // for the thread that pushes
  std::atomic<uint64_t> write_ = 0;
  std::atomic<uint64_t> read_ = 0;
};
