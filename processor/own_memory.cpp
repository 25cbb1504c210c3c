#include "own_memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <new>

namespace pexim {

OwnMemory::OwnMemory() {
  constexpr int anywhere = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, readWrite = PROT_READ | PROT_WRITE;
  const int file = memfd_create("memory", MFD_CLOEXEC);
  void* const all = mmap(nullptr, size_t{kMarks} + kMarksSize, PROT_NONE, anywhere, -1, 0);
  bool fails = file < 0 || all == MAP_FAILED || ftruncate(file, 2 * kSize) != 0;
  base_ = static_cast<std::byte*>(all);
  for (uint32_t i = 0; i < 4 && !fails; ++i)
    fails = mmap(base_ + i * kRegionSize, kSize, readWrite, MAP_SHARED | MAP_FIXED, file, i / 2 * kSize) ==
            MAP_FAILED;
  fails = fails || mmap(base_ + kMarks, kMarksSize, readWrite, anywhere | MAP_FIXED, -1, 0) == MAP_FAILED;
  // The few marks in use are far apart. With large pages, they would take 32 MB on some hosts and 512 MB on
  // others.
  if (!fails) madvise(base_ + kMarks, kMarksSize, MADV_NOHUGEPAGE);
  if (file >= 0) close(file);
  if (fails) throw std::bad_alloc();
}

OwnMemory::~OwnMemory() { munmap(base_, size_t{kMarks} + kMarksSize); }

}  // namespace pexim
