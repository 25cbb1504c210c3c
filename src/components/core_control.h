// How services for scripts reach a component that runs software, beyond its debug view: programs that come
// from memory, steps, a hold on its execution, its interrupts, and a say in what its program asks of the
// host.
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

/// Why a program can't be loaded, in words and as a kind.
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
  uint64_t before, after;  // the same for a read
  uint64_t address;        // of the instruction, or of that before which an interrupt came
};

/// Hears what the program and its host say to each other, and can take the host's part.
class CoreObserver {
 public:
  virtual ~CoreObserver() = default;
  /// Text for one of the program's streams. True if somebody took it.
  virtual bool output(uint32_t stream, std::string_view text) = 0;
  /// Returns how many characters there are, 0 at the end; nothing leaves the matter to the next.
  virtual std::optional<size_t> input(std::span<char> buffer) = 0;
  /// Whether input() has anything, or anybody to ask.
  virtual bool hasInput() const = 0;
  /// Returns the result of a semihosting call; nothing leaves the call to the core.
  virtual std::optional<uint64_t> semihostingCall(uint64_t operation, uint64_t parameter) = 0;
  /// Comes after the instruction, and only while CoreControl::observeRegisters is on.
  virtual void registerAccessed(const CoreRegisterAccess& /*access*/) {}
};

/// All of it is for the simulation thread.
class CoreControl : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "kt.CoreControl";
  static constexpr uint32_t revision = 0;

  /// In place of the one before; null for none.
  virtual void setObserver(CoreObserver* observer) = 0;

  /// Whether the observer hears of registers. The program counter isn't among them. Code then runs one
  /// instruction at a time.
  virtual void observeRegisters(bool observe) = 0;

  /// The access that hit the last breakpoint for data.
  struct DataAccess {
    uint64_t address = 0, size = 0, data = 0;
    bool isWrite = false;
  };
  virtual DataAccess lastHit() = 0;

  /// Loads a program from a file, or from memory, where `path` only names it. The core then stands at its
  /// start. Throws a ProgramError.
  virtual void loadProgram(const std::string& path) = 0;
  virtual void loadProgram(const std::string& path, std::span<const std::byte> image) = 0;

  enum class StepUnit { Instruction, Cycle };
  /// Lets the simulation, once it runs, stop after so many more steps; 0 takes that back.
  virtual void stopAfter(uint64_t steps, StepUnit unit) = 0;
  /// How many steps are left; 0 when the core runs freely.
  virtual uint64_t remainingSteps(StepUnit unit) = 0;
  virtual uint64_t stepCount(StepUnit unit) = 0;

  /// Whether the core takes part while simulated time goes on.
  virtual void enableExecution(bool enable) = 0;
  virtual bool isExecutionEnabled() = 0;
  /// Holds the core between two instructions, with all that a debugger looks at in order.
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

  /// Whether the board sees the address in the core's memory, and not the core alone.
  virtual bool isOnBus(uint64_t address) = 0;

  struct CodeLine {
    std::string opcode, text;
  };
  virtual CodeLine disassemble(uint64_t opcode, uint64_t address) = 0;
};

}  // namespace kt
