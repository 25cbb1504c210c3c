// Writes host code for the blocks of a piece. Everything but plain computation, plain memory accesses and
// jumps is left to the operation's own handler, after all registers have been written back to the core.
#pragma once

#ifdef __x86_64__

#include <asmjit/core.h>

#include <vector>

#include "piece.h"

namespace pexim {

/// Returns the offset of each block's entry in the code; nothing if the piece has an instruction that can't
/// be translated. An entry is called like a handler, but the code changes every register except the stack
/// pointer.
std::vector<size_t> writeHostCode(const Core& core, const Core::Context& context, const Piece& piece,
                                  asmjit::CodeHolder& code);

}  // namespace pexim

#endif
