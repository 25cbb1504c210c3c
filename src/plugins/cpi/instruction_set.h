// The instruction sets for which a file can say what instructions cost.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "plugins/cpi/encoding.h"

namespace CPIPerClass {

enum class EnumInstructSet : int32_t { Z32, Z64, Kelm, KMEX, Any = 5 };
inline constexpr int kInstructSets = 4;

/// Itself, or all four for `Any`.
std::span<const EnumInstructSet> instructSetsOf(EnumInstructSet set);

const char* GetInstructSetName(EnumInstructSet set);
/// An unknown name is an error.
EnumInstructSet GetInstructSetFromName(std::string_view name);

/// The size of an instruction in bytes, 2 or 4. A long one of the compact sets has its first half on top.
int GetInstructionSize(uint32_t opcode, EnumInstructSet set);
/// The size of all instructions that an encoding stands for.
int GetInstructionSize(const Encoding& encoding, EnumInstructSet set);

}  // namespace CPIPerClass
