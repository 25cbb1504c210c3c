// Tells whether anybody has written to a page of host memory since it was last looked at: whoever it was, and
// without his help. Watched pages are read-only until the first write, which costs a fault.
//
//   auto written = WriteSnooper::instance().watch(page);
//   ...
//   if (WriteSnooper::instance().isWritten(written)) readAgain();
//
// Unless the environment variable QUARNEL_WRITE_SNOOPER is 1, 2 or 3 it is off, and every page counts as
// written. A system call that is to write to a watched page fails with EFAULT instead.
#pragma once

#include <signal.h>

#include <atomic>
#include <cstdint>
#include <iosfwd>

#include "framework/host_pages.h"

namespace kt {

class WriteSnooper {
  /// Each page has a slot, and each slot watches one page at a time.
  struct Slot {
    std::atomic<uint64_t> sequence;  // grows with every change; the highest bit locks the slot
    std::atomic<uint64_t> page;      // its address, and below it the number of those who watch it
  };

 public:
  /// The process has one. Others are for tests, one at a time.
  static WriteSnooper& instance();
  WriteSnooper() = default;
  WriteSnooper(const WriteSnooper&) = delete;
  WriteSnooper& operator=(const WriteSnooper&) = delete;
  ~WriteSnooper() { clear(); }

  /// A page as its user has last seen it. By itself it is no page, and never written.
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
  /// False once the environment has said no.
  bool enable(uint32_t mode);

  Query watch(const void* address);
  /// Watches the page for a user who has a query. Null only gives up what the query has watched.
  void rewatch(Query& query, const void* address);
  bool isWritten(const Query& query) const {
    return query.slot_->sequence.load(std::memory_order_acquire) != query.sequence_;
  }
  /// For a query that is dropped before anybody has written to its page.
  void release(const void* address);
  /// Watches no more. Every query then counts as written.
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
