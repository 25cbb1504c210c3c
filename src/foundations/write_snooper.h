// Finds out whether a page of host memory was written to since it was last checked. The code that writes
// needs no change: watched pages are read-only, and the first write causes a fault.
//
//   auto written = WriteSnooper::instance().watch(page);
//   ...
//   if (WriteSnooper::instance().isWritten(written)) readAgain();
//
// It is off, and every page counts as written, unless the environment variable QUARNEL_WRITE_SNOOPER is 1, 2
// or 3. System calls can't write to watched pages: they fail with EFAULT.
#pragma once

#include <signal.h>

#include <atomic>
#include <cstdint>
#include <iosfwd>

#include "foundations/host_pages.h"

namespace kt {

class WriteSnooper {
  /// Each page belongs to a slot, and each slot watches one page at a time.
  struct Slot {
    std::atomic<uint64_t> sequence;  // grows with every change; the highest bit locks the slot
    std::atomic<uint64_t> page;      // its address, and in the lowest bits the number of queries for it
  };

 public:
  /// The process's own. Tests create others, one at a time.
  static WriteSnooper& instance();
  WriteSnooper() = default;
  WriteSnooper(const WriteSnooper&) = delete;
  WriteSnooper& operator=(const WriteSnooper&) = delete;
  ~WriteSnooper() { clear(); }

  /// Remembers the state of a page. A new query is for no page, and never counts as written.
  class Query {
   public:
    bool isFor(const void* address) const { return page_ != 0 && page_ == pageOf(address); }
    friend std::ostream& operator<<(std::ostream& out, const Query& query);

   private:
    friend class WriteSnooper;
    uint64_t sequence_ = kNever;
    uint64_t page_ = 0;
    const Slot* slot_ = &kNeverWritten;
  };

  bool isActive();
  uint32_t getMode();
  /// Returns false if the environment variable has already switched it off.
  bool enable(uint32_t mode);

  Query watch(const void* address);
  /// Makes an existing query watch this page instead of its old one. With null, it only stops watching.
  void rewatch(Query& query, const void* address);
  bool isWritten(const Query& query) const {
    return query.slot_->sequence.load(std::memory_order_acquire) != query.sequence_;
  }
  /// Call this before you drop a query whose page wasn't written to.
  void release(const void* address);
  /// Stops watching. Every query then counts as written.
  void clear();

 private:
  static const uint64_t kPageSize;  // the host's, which may be 16 or 64 KiB
  static constexpr uint64_t kLocked = uint64_t{1} << 63;
  static constexpr uint64_t kNever = kLocked - 1;
  static const Slot kNeverWritten, kAlwaysWritten;

  static uint64_t pageOf(const void* address) {
    return reinterpret_cast<uintptr_t>(address) & ~(kPageSize - 1);
  }
  static uint64_t lock(Slot& slot);
  static void onFault(int signal, siginfo_t* fault, void* context);

  void readConfiguration();
  void installHandler();
  Slot& slotOf(uint64_t page) const;
  bool resolve(uint64_t page);

  bool warns_ = true;
  bool isEnabled_ = false;
  bool isConfigured_ = false;
  bool isHandling_ = false;
  uint32_t mode_ = 0;
  uint64_t slots_ = 1 << 20;
  HostPages table_;
  struct sigaction earlier_ = {};
};

}  // namespace kt
