// The table of the control and status registers. The core, debuggers, the disassembler and checkpoints all
// use it.
#pragma once

#include <cstdint>
#include <span>

#include "core.h"

namespace pexim {

// Bits of mstatus.
inline constexpr uint32_t MIE = 1 << 3, MPIE = 1 << 7, MPP = 3 << 11, MPRV = 1 << 17, TW = 1 << 21;
// Bits of mie and mip.
inline constexpr uint32_t kSoftwareInterrupt = 1 << 3, kTimerInterrupt = 1 << 7, kExternalInterrupt = 1 << 11;

struct ControlRegister {
  struct Rules {
    uint32_t writable = 0;  // the bits of `value` that can be written
    uint32_t (*read)(const Core& core) = nullptr;
    void (*written)(Core& core, uint32_t value) = nullptr;  // what else a write does
  };

  uint32_t number;
  const char* name;
  uint32_t Core::*value = nullptr;  // null if `read` and `written` do without it, or it reads as 0
  Rules rules = {};

  /// Debuggers don't see registers that always read as 0, nor the second names of counters.
  bool isShown() const { return number < 0xc00 && (value || rules.read); }

  /// All registers, in the order in which debuggers see them.
  static std::span<const ControlRegister> all();
  /// Returns null if there is no register with that number.
  static const ControlRegister* find(uint32_t number);
};

/// The name of a control register, or null.
const char* controlRegisterName(uint32_t number);

}  // namespace pexim
