// Where translated code keeps the target's registers: those that it uses most in registers of the host, the
// others in the core.
#pragma once

#ifdef HAS_ASMJIT

#include <asmjit/x86.h>

#include <array>

#include "block_group.h"

namespace pexim {

namespace x86 = asmjit::x86;
using x86::Gp;
using x86::Mem;

// Where handlers get their arguments, and where the code keeps them.
constexpr Gp kCore = x86::rdi, kOpArgument = x86::rsi, kRemainingArgument = x86::rdx,
             kContextArgument = x86::rcx;
constexpr Gp kMemory = x86::rsi, kRemaining = x86::r8;
// Signal handlers leave the 128 bytes below the stack pointer alone.
const Mem kContext = x86::qword_ptr(x86::rsp, -8), kSavedHome = x86::dword_ptr(x86::rsp, -12);
// For values that the next operation no longer needs.
constexpr Gp kA = x86::eax, kC = x86::ecx;
// All others are homes, which hold registers of the target.
constexpr Gp kHomes[] = {x86::r9d,  x86::r10d, x86::r11d, x86::ebx,  x86::ebp,
                         x86::r12d, x86::r13d, x86::r14d, x86::r15d, x86::edx};

class HostRegisters {
 protected:
  HostRegisters(const Core& core, const BlockGroup& group, asmjit::CodeHolder& code);

  void loadAll();
  /// Writes the registers that have changed back to the core.
  void storeAll();

  Mem inCore(int number) const;
  asmjit::Operand value(int number) const;
  void load(const Gp& to, int number);
  /// A host register with the value: its home, or `other` if it has none.
  Gp inRegister(int number, const Gp& other);
  /// Where to compute the new value of a target register. Call set() afterwards.
  Gp resultRegister(int number) const { return homes_[number].isValid() ? homes_[number] : kA; }
  void set(int number, const Gp& result);

  const Core& core_;
  x86::Assembler code_;
  std::array<Gp, Core::kRegisters> homes_;

 private:
  std::array<bool, Core::kRegisters> isWritten_{};
};

}  // namespace pexim

#endif
