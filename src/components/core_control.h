// What services for scripts can do with a component that runs software, besides its debug view: load programs
// from memory, step, hold the core, change interrupts, and handle what the program asks of its host.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

#include "framework/interfaces.h"

namespace kt {

/// Why a program can't be loaded: a message, and the kind of error.
class ProgramError : public std::runtime_error {
 public:
  enum class Kind { Unreadable, UnknownFormat, Faulty };
  ProgramError(Kind kind, const std::string& message) : runtime_error(message), kind(kind) {}
  const Kind kind;
};

/// An instruction has read or changed a register, or a trap has changed it.
struct CoreRegisterAccess {
  uint32_t number;  // in the debug view
  bool isUpdate;
  uint64_t before, after;  // equal for a read
  uint64_t address;        // of the instruction, or of the one that an interrupt has delayed
};

/// Gets the program's requests to its host, and can handle them in place of the host.
class CoreObserver {
 public:
  virtual ~CoreObserver() = default;
  /// The program writes text to one of its streams. Returns true if somebody took it.
  virtual bool output(uint32_t stream, std::string_view text) = 0;
  /// Returns the number of characters, 0 at the end of the input, or nothing to leave the request to others.
  virtual std::optional<size_t> input(std::span<char> buffer) = 0;
  /// Whether input() has any input, or somebody to ask for it.
  virtual bool hasInput() const = 0;
  /// Returns the result of a semihosting call, or nothing to leave the call to the core.
  virtual std::optional<uint64_t> semihostingCall(uint64_t operation, uint64_t parameter) = 0;
  /// Called after the instruction, and only while CoreControl::observeRegisters is on.
  virtual void registerAccessed(const CoreRegisterAccess& /*access*/) {}
};

/// For the simulation thread only.
class CoreControl : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "kt.CoreControl";
  static constexpr uint32_t revision = 0;

  /// Replaces the previous observer; null for none.
  virtual void setObserver(CoreObserver* observer) = 0;

  /// Whether the observer gets accesses to registers, except the program counter. While it does, code runs
  /// one instruction at a time.
  virtual void observeRegisters(bool observe) = 0;

  /// The access that last hit a data breakpoint.
  struct DataAccess {
    uint64_t address = 0, size = 0, data = 0;
    bool isWrite = false;
    uint64_t next = 0;  // the instruction after it, even if the access has reset the core
  };
  virtual DataAccess lastHit() = 0;

  /// Loads a program from a file, or from memory; `path` is then just a name. The core continues at the
  /// program's start. Throws a ProgramError on failure.
  virtual void loadProgram(const std::string& path) = 0;
  virtual void loadProgram(const std::string& path, std::span<const std::byte> image) = 0;

  enum class StepUnit { Instruction, Cycle };
  /// Once the simulation runs, it stops after this many steps; 0 cancels this.
  virtual void stopAfter(uint64_t steps, StepUnit unit) = 0;
  /// How many of these steps are left; 0 if no such stop is due.
  virtual uint64_t remainingSteps(StepUnit unit) = 0;
  virtual uint64_t stepCount(StepUnit unit) = 0;

  /// Whether the core runs while simulated time passes.
  virtual void enableExecution(bool enable) = 0;
  virtual bool isExecutionEnabled() = 0;
  /// Holds the core between two instructions, with a consistent state for debuggers.
  virtual void requestDebuggableState(bool request) = 0;
  virtual bool isInDebuggableState() = 0;

  struct InterruptLine {
    uint64_t priority = 0;
    bool enabled = false, pending = false;
    bool asserted = false;  // by the device; it can't be changed here
  };
  virtual uint32_t interruptLineCount() = 0;
  virtual uint64_t highestInterruptPriority() = 0;
  virtual InterruptLine interruptLine(uint32_t number) = 0;
  virtual void setInterruptLine(uint32_t number, const InterruptLine& line) = 0;

  /// Whether the core's accesses to this address go to the board, and not to its own memory or registers.
  virtual bool isOnBus(uint64_t address) = 0;

  struct CodeLine {
    std::string opcode, text;
  };
  virtual CodeLine disassemble(uint64_t opcode, uint64_t address) = 0;
};

}  // namespace kt
