#include "own_memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <new>

namespace pexim {

OwnMemory::OwnMemory() {
  const int file = memfd_create("memory", MFD_CLOEXEC);
  void* const all = mmap(nullptr, kEnd, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  bool fails = file < 0 || all == MAP_FAILED || ftruncate(file, 2 * kSize) != 0;
  base_ = static_cast<std::byte*>(all);
  for (uint32_t i = 0; i < 4 && !fails; ++i)
    fails = mmap(base_ + i * kRegionSize, kSize, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, file,
                 i / 2 * kSize) == MAP_FAILED;
  if (file >= 0) close(file);
  if (fails) throw std::bad_alloc();
}

OwnMemory::~OwnMemory() { munmap(base_, kEnd); }

}  // namespace pexim
