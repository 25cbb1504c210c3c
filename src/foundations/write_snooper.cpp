#include "foundations/write_snooper.h"

#include <sched.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <new>
#include <string>
#include <utility>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace kt {

namespace {

constexpr const char* kVariable = "QUARNEL_WRITE_SNOOPER";
constexpr uint64_t kMostWatchers = 0xFFF;

std::atomic<WriteSnooper*> activeSnooper;  // the one that the signal handler serves

[[noreturn]] void fail(const char* what) {
  std::fprintf(stderr, "ERROR - WriteSnooper: %s [GetLastError()=%u]\n", what, static_cast<unsigned>(errno));
  std::abort();
}

// The system changes the whole page that contains this byte.
void protect(uint64_t page) {
  if (mprotect(reinterpret_cast<void*>(page), 1, PROT_READ) != 0) fail("kt:mmap::protect(READ) failed");
}

void unprotect(uint64_t page) {
  const bool isDone = mprotect(reinterpret_cast<void*>(page), 1, PROT_READ | PROT_WRITE) == 0;
  const bool isGone = errno == ENOMEM;  // its owner has returned it to the system
  if (!isDone && !isGone) fail("kt:mmap::protect(READ_WRITE) failed");
}

bool isWrite([[maybe_unused]] const void* context) {
#ifdef __x86_64__
  return static_cast<const ucontext_t*>(context)->uc_mcontext.gregs[REG_ERR] & 2;
#else
  return true;  // reads of watched pages cause no fault
#endif
}

/// Another thread may have made the page writable just before the handler checks it. Then the write only has
/// to be tried again. The tries are limited, because the page may be read-only for another reason.
bool isWorthAnotherTry(uint64_t page, uint64_t sequence) {
  constexpr int kMostTries = 25;
  struct Tries {
    uint64_t page, sequence;
    int count;
  };
  [[gnu::tls_model("initial-exec")]] static thread_local Tries tries;
  if (tries.page != page || tries.sequence != sequence) tries = {page, sequence, 0};
  if (tries.count++ < kMostTries) return true;
  tries = {};
  return false;
}

bool isDebugged() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("TracerPid:")) return leadingNumber(trim(line.substr(10))) != 0;
  }
  return false;
}

}  // namespace

const uint64_t WriteSnooper::kPageSize = sysconf(_SC_PAGESIZE);
const WriteSnooper::Slot WriteSnooper::kNeverWritten{kNever, 0};
const WriteSnooper::Slot WriteSnooper::kAlwaysWritten{0, 0};

WriteSnooper& WriteSnooper::instance() {
  static WriteSnooper& snooper = *new WriteSnooper;  // never destroyed: pages are written to until the end
  return snooper;
}

// ---- Settings

bool WriteSnooper::isActive() {
  if (!isConfigured_ && !isEnabled_) readConfiguration();
  return isEnabled_;
}

uint32_t WriteSnooper::getMode() { return isActive() ? mode_ : 0; }

void WriteSnooper::readConfiguration() {
  constexpr uint64_t kHighestMode = 3;
  if (const char* quiet = std::getenv("QUARNEL_WRITE_SNOOPER_NO_WARN")) warns_ = !stringToBool(quiet);
  uint64_t mode = 0;
  if (const char* text = std::getenv(kVariable)) {
    const auto number = parseNumber(text);
    const bool isSupported = number && *number <= kHighestMode;
    if (isSupported) mode = *number;
    if (!isSupported || warns_) {
      std::cerr << "WARNING: Environment variable '" << kVariable << "' set to '" << text << "'\n"
                << (isSupported ? "The functionality this enables is deprecated.\n"
                                : "This value is unsupported.  Values 0..3 are supported.\n");
    }
  }
  if (const char* text = std::getenv("QUARNEL_WRITE_SNOOPER_LOG2_SIZE_IN_BYTES")) {
    const uint64_t log2 = parseNumber(text).value_or(0);
    constexpr uint64_t kSlotLog2 = std::countr_zero(sizeof(Slot)), kHighestLog2 = 27;
    if (log2 >= kSlotLog2 && log2 <= kHighestLog2) slots_ = uint64_t{1} << (log2 - kSlotLog2);
  }
  if (mode != 0) enable(static_cast<uint32_t>(mode));
  isConfigured_ = true;
}

bool WriteSnooper::enable(uint32_t mode) {
  if (isConfigured_ && !isEnabled_) return false;
  if (!table_.data()) {
    try {
      table_ = HostPages(std::max(slots_ * sizeof(Slot), kPageSize));
    } catch (const std::bad_alloc&) {
      fail(
          "Failed to allocate enough memory for WriteSnooper.\n"
          "You can control the size through the environment variable:-\n"
          "    QUARNEL_WRITE_SNOOPER_LOG2_SIZE_IN_BYTES\n");
    }
  }
  isEnabled_ = true;
  mode_ = mode;
  if (warns_ && isDebugged()) {
    std::cerr << "\n"
                 "WARNING: The WriteSnooper signal handler is enabled. It is recommended\n"
                 "         that signal handling in the attached debugger is reconfigured.\n"
                 "         In GDB, pass the signal on to the program:\n"
                 "         handle SIGSEGV nostop noprint pass\n"
                 "\n"
                 "         NOTE: The WriteSnooper can be disabled by setting the environment\n"
                 "         variable QUARNEL_WRITE_SNOOPER=0. This warning can be hidden\n"
                 "         by setting the environment variable QUARNEL_WRITE_SNOOPER_NO_WARN=1\n"
                 "\n";
  }
  return true;
}

// ---- Pages

WriteSnooper::Slot& WriteSnooper::slotOf(uint64_t page) const {
  uint64_t x = page >> 12;  // mixed, so that pages with regular distances don't share a slot
  x = (x ^ x >> 17) * 0x1870ff448b6fb45d;
  x ^= x >> 23;
  x ^= __builtin_bswap64(x);
  x = (x ^ x >> 37) * 0xd3e855cf4c8b1cd9;
  return reinterpret_cast<Slot*>(table_.data())[x & (slots_ - 1)];
}

/// Locks the slot and returns its sequence number. Storing a sequence number unlocks it.
uint64_t WriteSnooper::lock(Slot& slot) {
  for (;;) {
    uint64_t sequence = slot.sequence.load(std::memory_order_relaxed);
    if (!(sequence & kLocked) && slot.sequence.compare_exchange_weak(sequence, sequence | kLocked)) {
      return sequence;
    }
    sched_yield();
  }
}

WriteSnooper::Query WriteSnooper::watch(const void* address) {
  Query query;
  query.page_ = pageOf(address);
  if (!isActive()) {
    query.slot_ = &kAlwaysWritten;
    return query;
  }
  installHandler();
  Slot& slot = slotOf(query.page_);
  query.slot_ = &slot;
  query.sequence_ = lock(slot);
  const uint64_t watched = slot.page & ~kMostWatchers;
  if (watched == query.page_) {
    if ((slot.page & kMostWatchers) < kMostWatchers) ++slot.page;
  } else {
    if (watched) unprotect(watched);
    protect(query.page_);
    slot.page = query.page_ | 1;
    ++query.sequence_;
  }
  slot.sequence = query.sequence_;
  return query;
}

void WriteSnooper::rewatch(Query& query, const void* address) {
  const bool isWatched = query.page_ && !isWritten(query);
  if (isWatched && query.isFor(address)) return;
  if (isWatched) release(reinterpret_cast<const void*>(query.page_));
  query = address ? watch(address) : Query();
}

void WriteSnooper::release(const void* address) {
  if (!isActive()) return;
  const uint64_t page = pageOf(address);
  Slot& slot = slotOf(page);
  uint64_t sequence = lock(slot);
  if (slot.page == (page | 1)) {
    unprotect(page);
    slot.page = 0;
    ++sequence;
  } else if ((slot.page & ~kMostWatchers) == page) {
    --slot.page;
  }
  slot.sequence = sequence;
}

void WriteSnooper::clear() {
  if (isHandling_) {
    if (sigaction(SIGSEGV, &earlier_, nullptr) != 0) fail("RemoveVectoredExceptionHandler() failed");
    isHandling_ = false;
    activeSnooper = nullptr;
  }
  if (!std::exchange(isEnabled_, false)) return;
  isConfigured_ = true;
  for (uint64_t i = 0; i < slots_; ++i) {
    Slot& slot = reinterpret_cast<Slot*>(table_.data())[i];
    if (slot.page) unprotect(slot.page & ~kMostWatchers);
  }
  // Frees the memory. Remaining queries read zeros there, and so count as written.
  madvise(table_.data(), std::max(slots_ * sizeof(Slot), kPageSize), MADV_DONTNEED);
}

// ---- Faults

void WriteSnooper::installHandler() {
  if (isHandling_) return;
  activeSnooper = this;
  struct sigaction action = {};
  action.sa_sigaction = &WriteSnooper::onFault;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  if (sigaction(SIGSEGV, &action, &earlier_) != 0) fail("AddVectoredExceptionHandler() failed");
  isHandling_ = true;
}

void WriteSnooper::onFault(int signal, siginfo_t* fault, void* context) {
  const int error = errno;
  WriteSnooper& snooper = *activeSnooper;
  const uint64_t page = pageOf(fault->si_addr);
  const bool isOurs = fault->si_code == SEGV_ACCERR && page != 0 && isWrite(context) && snooper.resolve(page);
  errno = error;
  if (isOurs) return;

  const struct sigaction& earlier = snooper.earlier_;
  if (earlier.sa_flags & SA_SIGINFO) return earlier.sa_sigaction(signal, fault, context);
  if (earlier.sa_handler != SIG_DFL && earlier.sa_handler != SIG_IGN) return earlier.sa_handler(signal);
  sigaction(signal, &earlier, nullptr);  // the instruction faults again, and the program ends as usual
  if (fault->si_code <= 0) raise(signal);
}

/// Whether the write should be tried again.
bool WriteSnooper::resolve(uint64_t page) {
  Slot& slot = slotOf(page);
  const uint64_t sequence = lock(slot);
  const bool isWatched = (slot.page & ~kMostWatchers) == page;
  if (isWatched) {
    unprotect(page);
    slot.page = 0;
  }
  slot.sequence = isWatched ? sequence + 1 : sequence;
  return isWatched || isWorthAnotherTry(page, sequence);
}

std::ostream& operator<<(std::ostream& out, const WriteSnooper::Query& query) {
  return out << formatText("WriteQuery[seq_id:0x%016llx, page:%p]",
                           static_cast<unsigned long long>(query.sequence_),
                           reinterpret_cast<void*>(query.page_));
}

}  // namespace kt
