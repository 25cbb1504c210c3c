// Writes host code for the blocks of a group. Everything but plain computation, plain memory accesses and
// jumps is left to the operation's own handler, after all registers have been written back to the core.
#pragma once

#ifdef HAS_ASMJIT

#include <asmjit/core.h>

#include <vector>

#include "block_group.h"

namespace pexim {

/// Returns the offset of each block's entry in the code; nothing if the group has an instruction that can't
/// be translated. An entry is called like a handler, but the code changes every register except the stack
/// pointer.
std::vector<size_t> writeHostCode(const Core& core, const Core::Context& context, const BlockGroup& group,
                                  asmjit::CodeHolder& code);

}  // namespace pexim

#endif
