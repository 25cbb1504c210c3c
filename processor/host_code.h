// Writes host code for the blocks of a piece. Whatever isn't plain computation, plain memory or a jump, it
// leaves to the operation's own handler, with all registers back in the core.
#pragma once

#ifdef __x86_64__

#include <asmjit/core.h>

#include <vector>

#include "piece.h"

namespace pexim {

/// Returns where each block can be entered, counted from the start of the code; nothing if the piece has an
/// instruction that can't be written. An entry has the form of a handler, and the code changes every register
/// but the stack pointer.
std::vector<size_t> writeHostCode(const Core& core, const Core::Context& context, const Piece& piece,
                                  asmjit::CodeHolder& code);

}  // namespace pexim

#endif
