// Memory in whole pages of the host. A page starts as zeros, and only takes memory once it is used.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

namespace kt {

class HostPages {
 public:
  HostPages() = default;
  /// Throws std::bad_alloc if the host has no room for it.
  explicit HostPages(size_t size);
  HostPages(HostPages&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)) {}
  HostPages& operator=(HostPages&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~HostPages();

  uint8_t* data() const { return data_; }

 private:
  uint8_t* data_ = nullptr;
  size_t size_ = 0;
};

}  // namespace kt
