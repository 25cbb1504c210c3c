// The instruction sets for which a CPI file can define cycles.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "plugins/cpi/encoding.h"

namespace CPIPerClass {

enum class EnumInstructSet : int32_t { Z32, Z64, Kelm, KMEX, Any = 5 };
inline constexpr int kInstructSets = 4;

/// The set itself, or all four for `Any`.
std::span<const EnumInstructSet> instructSetsOf(EnumInstructSet set);

const char* GetInstructSetName(EnumInstructSet set);
/// Throws if the name is unknown.
EnumInstructSet GetInstructSetFromName(std::string_view name);

/// The size of an instruction in bytes, 2 or 4. Long ones in the compact sets start in the upper bits.
int GetInstructionSize(uint32_t opcode, EnumInstructSet set);
/// The size of all instructions that match an encoding.
int GetInstructionSize(const Encoding& encoding, EnumInstructSet set);

}  // namespace CPIPerClass
