// An RV32IMAC processor with machine and user mode, its own memories, interrupt controllers and timer. Code
// is decoded once, into blocks of operations that run from handler to handler. Instructions run in three
// places: execute.cpp, host_code.cpp and copy_loop.cpp. Whatever counts or watches them must be in all three.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "foundations/host_pages.h"
#include "instruction.h"
#include "interrupts.h"
#include "own_memory.h"

namespace pexim {

class CopyLoop;
class KnownCode;
class Translator;

/// One access to memory or a device: naturally aligned, of 1, 2 or 4 bytes.
struct Access {
  enum class Kind : uint8_t { Fetch, Read, Write };
  uint32_t address = 0;
  uint8_t size = 4;
  Kind kind = Kind::Read;
  bool privileged = true;
  bool exclusive = false;
  uint32_t data = 0;       // as read, or to be written
  uint32_t changed = ~0u;  // the bits that a write has changed; all, if only the memory knows
  /// Set by memory: the host address of the whole page, for later accesses of this kind until the page is
  /// invalidated.
  std::byte* page = nullptr;
  /// Set for a fetch from a page that isn't open as a whole: `page` then only shows whether code there has
  /// changed, and every fetch has to ask.
  bool isShared = false;
};

enum class Outcome : uint8_t {
  Done,
  Fault,
  ExclusiveFailed,  // an exclusive store after the reservation was lost
  Abandoned,        // the core was diverted during the access; see Core::watchForDiversion()
  NotServed,        // the core has to perform the atomic instruction itself
};

/// What the core is connected to: the bus, and whatever serves its semihosting calls.
class Surroundings {
 public:
  virtual Outcome transfer(Access& access) = 0;
  /// Lets memory perform an atomic instruction in one request. `data` holds the operand, and afterwards the
  /// old value.
  virtual Outcome performAtomic(Access&, Operation) { return Outcome::NotServed; }
  /// The target calls its host, with the operation in a0 and its parameter in a1. The result goes to a0. If
  /// there is none yet, the call is repeated when the core continues, unless it was diverted.
  virtual std::optional<uint32_t> semihostingCall() = 0;

 protected:
  ~Surroundings() = default;
};

/// Why Core::run returned.
enum class Stop : uint8_t {
  Budget,      // the cycles are used up
  Sleeping,    // it waits for an interrupt
  Breakpoint,  // see Core::takeHits
  Requested,   // Core::stop was called
  Lockup,      // its trap handler itself traps again and again; only a reset helps
};

class Core {
 public:
  static constexpr uint32_t kMemorySize = OwnMemory::kSize;
  /// A run can take this many cycles more than asked for.
  static constexpr int kLongestBlock = 64;
  /// Stands for no address: instructions and reserved words never start at an odd one.
  static constexpr uint32_t kNoAddress = 1;

  static constexpr uint8_t kHotRuns = 250;
  /// A block that has run `hotRuns` times is translated into host code; with 0, none is.
  explicit Core(Surroundings& surroundings, uint8_t hotRuns = kHotRuns);
  ~Core();
  Core(const Core&) = delete;

  void reset(uint32_t start);
  /// For code that lets others run in the middle of an instruction. The returned function tells whether the
  /// core was diverted since: by a reset, another program, a restored one or a debugger's jump. If so, the
  /// instruction must have no effect.
  auto watchForDiversion() const {
    return [this, before = diversions_] { return diversions_ != before; };
  }

  /// Runs for `cycles`, and can then continue to the end of the current block of code. It doesn't if the
  /// board may interrupt the core, and it stops before an access to a device, which the board may change
  /// first. Interrupts that are due at the end wait for the next run, because the board may raise more urgent
  /// ones in the same cycle.
  Stop run(int64_t cycles);
  /// Runs one instruction, or the first one of an interrupt's handler.
  Stop step();
  /// Does what is due between two instructions, such as entering the handler of an interrupt. Afterwards,
  /// `pc` is the next instruction to run; Stop::Budget means that it can run. step() and run() do this by
  /// themselves.
  Stop prepareNext();
  /// Runs the next instruction, but enters no handler after it. prepareNext() must have returned Stop::Budget
  /// before.
  Stop runNext();
  /// Enters the handler of an interrupt that is due.
  void takeInterrupt();
  /// The word at `pc`; 0 if nothing answers there.
  uint32_t nextInstruction();
  /// Makes run() return before the next instruction. Not for other threads.
  void stop() { stopRequested_ = leave_ = true; }

  /// The first instruction that runs from a cache line, or after a jump.
  struct Fetch {
    uint32_t address;
    uint8_t length;        // in bytes
    uint8_t lengthBefore;  // of the instruction before it; 0 after a jump
  };
  /// Functions of performance plug-ins. Without them, code runs at full speed.
  struct Refinements {
    /// Returns how many cycles an instruction takes; without this, each takes one. The result for a word must
    /// never change.
    std::function<double(uint32_t instruction)> cost;
    std::function<void(const Fetch& fetch)> fetched;
    /// Called for each access to memory.
    std::function<void(uint32_t address)> accessed;

    bool areInUse() const { return cost || fetched || accessed; }
  };
  template <class Function>
  void refine(Function Refinements::*which, std::type_identity_t<Function> function) {
    refinements_.*which = std::move(function);
    codeIsStale_ = leave_ = true;
  }
  bool hasCosts() const { return refinements_.cost != nullptr; }

  /// Lets time pass without instructions.
  void idle(uint64_t cycles);
  /// The number of cycles until the timer wakes the core; the largest number if it won't.
  uint64_t cyclesToTimer() const;
  /// True while the core waits for an interrupt and none is pending.
  bool asleep() const { return sleeping_ && !isWoken(); }
  /// Continues at another instruction, and ends a sleep.
  void jump(uint32_t address);

  uint64_t cycles() const { return sliceEnd_ - remaining_; }
  uint64_t instructions() const { return cycles() - idleCycles_; }

  /// Ends the current run() before it passes this cycle; for events that the run itself has caused.
  void runUntil(uint64_t cycle);

  void setInterrupt(int number, bool asserted);
  void setNonMaskableInterrupt(bool asserted);
  bool hasEnabledInterrupts() const { return controller_.hasEnabled(); }  // of the board's devices
  InterruptController::Line interruptLine(int number) const { return controller_.line(number); }
  void changeInterruptLine(int number, const InterruptController::Line& line) {
    controller_.change(number, line);
    leave_ = true;
  }

  /// The core's own memory at an address; null if it doesn't hold all `size` bytes.
  std::byte* localMemory(uint32_t address, uint32_t size) const;
  /// Copies memory as the running code sees it; false if an access fails.
  bool readMemory(uint32_t address, std::span<std::byte> to);
  bool writeMemory(uint32_t address, std::span<const std::byte> from);
  /// Ends direct access to a range, and drops the code decoded from it, before the next instruction.
  void invalidate(uint32_t first, uint32_t last);
  /// The same for everything but the core's own memories. Call this when the bus has changed, or when
  /// somebody may have written to memory there directly.
  void invalidateBus(uint32_t first, uint32_t last);

  /// Whether code was decoded from any of these bytes.
  bool holdsCode(uint32_t address, uint32_t size) const;
  /// Makes the next store-conditional fail, because somebody else has written.
  void loseReservation() { reservation_ = kNoAddress; }
  /// True until code runs outside the code memory, or the program writes to the code memory.
  bool codeIsSeparate() const { return codeIsSeparate_; }

  /// Whether the address belongs to the core-local interruptor or the interrupt controller.
  static bool hasInterruptsAt(uint32_t address) {
    return address - LocalInterruptor::kBase < LocalInterruptor::kSize ||
           address - InterruptController::kBase < InterruptController::kSize;
  }
  /// Reads one of their registers without side effects.
  uint32_t peekInterrupts(uint32_t address) const;
  void writeInterrupts(uint32_t address, uint32_t value);

  bool readControlRegister(uint32_t number, uint32_t& value) const;
  bool writeControlRegister(uint32_t number, uint32_t value);

  /// Accesses after which the core stops.
  struct Watchpoint {
    uint32_t first, last;
    bool onRead, onWrite;
    bool operator==(const Watchpoint&) const = default;
  };
  /// What stopped the core: the instruction that comes next, or an access that it has just made.
  struct Hit {
    enum class Kind : uint8_t { Code, Read, Write } kind;
    uint32_t address;
    uint32_t size = 0, data = 0;  // of an access
    uint32_t next = 0;            // the instruction after an access, even if the access has reset the core
    uint32_t changed = 0;         // see Access
  };
  /// Instructions before which the core stops: one, or all that start in a range.
  struct Breakpoint {
    Breakpoint(uint32_t address) : first(address), last(address) {}
    Breakpoint(uint32_t first, uint32_t last) : first(first), last(last) {}
    uint32_t first, last;
    bool operator==(const Breakpoint&) const = default;
  };
  /// Replaces all breakpoints and watchpoints.
  void setBreakpoints(std::vector<Breakpoint> code, std::vector<Watchpoint> data);
  bool hasWatchpoints() const { return !watchpoints_.empty(); }
  /// The reasons for the last Stop::Breakpoint. An atomic instruction reads and writes, so it can hit twice.
  /// Until somebody has taken them, run() returns at once.
  std::vector<Hit> takeHits() { return std::exchange(hits_, {}); }
  /// Call this when breakpoints at the next instruction are reported. The next run() then passes them instead
  /// of stopping there again. Returns false if they were already reported.
  bool passBreakpoint() { return std::exchange(passBreakpointAt_, pc) != pc; }

  struct Trap {
    uint32_t cause, pc, value;
  };
  bool isLockedUp() const { return lockedUp_; }
  /// lastTrap() is the last trap or interrupt. After a lockup, it is the one that the handler itself causes
  /// again and again, and firstTrap() is the one that led to the handler.
  const Trap& firstTrap() const { return trapBefore_; }
  const Trap& lastTrap() const { return lastTrap_; }
  /// How many times a handler was entered.
  uint32_t traps() const { return traps_; }

  /// Results for x0 go to this additional register, so that x0 stays 0.
  static constexpr uint8_t kNoResult = 32;
  static constexpr int kRegisters = kNoResult + 1;
  std::array<uint32_t, kRegisters> x{};
  uint32_t pc = 0;

  struct Op;
  struct Context;

 private:
  friend struct ControlRegister;
  friend struct Execute;
  friend struct SavedState;

  // Cause numbers of the architecture.
  enum class Cause : uint32_t {
    FetchFault = 1,
    IllegalInstruction = 2,
    Breakpoint = 3,
    MisalignedLoad = 4,
    LoadFault = 5,
    MisalignedStore = 6,
    StoreFault = 7,
    UserCall = 8,
    MachineCall = 11,
    NonMaskable = 0x80000010,
  };

  Stop findReasonToStop();
  void trap(Cause cause, uint32_t value);
  void enterHandler(uint32_t cause, uint32_t value);
  uint32_t pendingInterrupts() const;
  bool isWoken() const;
  uint64_t time() const { return cycles() + timeOffset_; }
  void chooseContext();

  // Rare instructions. They return false if the instruction has trapped, jumped or had no effect; `pc` is
  // then where to continue.
  template <Operation o>
  bool loadOrStore(const Op& op);
  bool atomic(const Op& op);
  bool system(const Op& op);
  bool accessControlRegister(const Op& op);
  bool illegal();
  bool breakpointInstruction(const Op& op);
  bool hasBreakpoint(uint32_t address) const;
  bool stopAtBreakpoint(const Op& op);

  // Memory. Faults trap with the cause that the caller names.
  Outcome transfer(Access& access);
  Outcome performAtomicOnBus(Access& access, Operation operation);
  Outcome transferLocally(Access& access, std::byte* memory);
  inline Outcome transferOrTrap(const Op& op, Access& access, Cause onFault);
  Outcome accessInterrupts(Access& access);
  void reportFetch(const Op& op);
  void reportAccess(const Op& op);
  void openPage(const Access& access);
  void closePages(uint32_t first, uint32_t last);
  void noteWrite(uint32_t address, uint32_t size);
  void checkWatchpoints(const Op& op, const Access& access);
  void addHit(const Hit& hit);

  // Decoded code.
  struct CodePage {
    uint32_t number = 0;
    const std::byte* host = nullptr;  // null if every fetch has to ask the bus
    bool lasting = true;              // false once a page was found whose changes nobody would notice
  };
  bool fetch(uint32_t address, uint32_t& instruction, CodePage& page);
  const Op* findBlock(uint32_t address);
  const Op* findDecoded(uint32_t address, int limit);
  /// The number of operations that decode() may write.
  static constexpr int operationsFor(int instructions) { return 4 * instructions + 3; }
  int decode(uint32_t address, int limit, Op* to, CodePage& page);
  void mixCodeAndData();
  void outdateCode(uint32_t first, uint32_t last);
  void forgetOutdatedCode();
  void forgetCode();
  void enter(const Op* op, int64_t budget);
  void enterPart(const Op* block, int64_t instructions);

  Surroundings& surroundings_;
  const OwnMemory memory_;
  LocalInterruptor local_;
  InterruptController controller_;

  bool privileged_ = true;
  uint32_t mstatus_ = 0, mie_ = 0, mtvec_ = 0, mscratch_ = 0, mepc_ = 0, mcause_ = 0, mtval_ = 0,
           mcounteren_ = 0;
  bool nonMaskable_ = false;
  bool sleeping_ = false;
  uint32_t reservation_ = kNoAddress;  // the word of the last load-reserved
  int repeatedTraps_ = 0;
  uint32_t stackAtTrap_ = 0;
  uint32_t traps_ = 0;
  Trap lastTrap_{}, trapBefore_{};  // lastTrap_.pc is kNoAddress once its handler has returned

  // Time. The cycle count is `sliceEnd_ - remaining_`, and is valid whenever code outside execute.cpp runs.
  uint64_t sliceEnd_ = 0, runEnd_ = 0;
  int64_t remaining_ = 0;
  uint64_t idleCycles_ = 0;  // in which no instruction ended
  Refinements refinements_;
  bool accessIsReported_ = false;
  uint32_t waitingAt_ = kNoAddress;  // the instruction that has to wait for the next run
  int64_t owed_ = 0;  // the fraction of a cycle that isn't counted yet, as in Op::cost
  uint64_t cycleOffset_ = 0, instructionOffset_ = 0, timeOffset_ = 0;

  // `leave_` ends the fast path before the next instruction. The others are possible reasons.
  bool leave_ = false;
  bool stopRequested_ = false;
  bool codeIsStale_ = false;
  bool lockedUp_ = false;

  uint32_t diversions_ = 0;

  std::vector<Hit> hits_;
  uint32_t passBreakpointAt_ = kNoAddress;  // the instruction whose breakpoints were reported, until it runs
  std::vector<Breakpoint> breakpoints_;
  std::vector<Watchpoint> watchpoints_;

  kt::HostPages contextMemory_;
  std::array<Context*, 3> contexts_{};
  Context* context_ = nullptr;
  std::set<uint32_t> openPages_;  // numbers of the pages that a context has a host address for
  const std::unique_ptr<KnownCode> code_;
  std::vector<std::pair<uint32_t, uint32_t>> outdatedCode_;  // ranges that have changed
  bool codeIsSeparate_ = true;
  static constexpr size_t kMostCopyLoops = 1 << 16;
  std::vector<CopyLoop> copyLoops_;
  const std::unique_ptr<Translator> translator_;
  const uint8_t hotRuns_;
};

}  // namespace pexim
