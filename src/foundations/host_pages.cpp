#include "foundations/host_pages.h"

#include <sys/mman.h>

#include <new>

namespace kt {

HostPages::HostPages(size_t size) : size_(size) {
  void* pages =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (pages == MAP_FAILED) throw std::bad_alloc();
  data_ = static_cast<uint8_t*>(pages);
}

HostPages::~HostPages() {
  if (data_) munmap(data_, size_);
}

}  // namespace kt
