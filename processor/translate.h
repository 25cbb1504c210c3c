// Makes host code of blocks that run often. It has the form of a handler and takes the place of the first
// operation's. Whatever isn't plain computation, plain memory or a jump, it leaves to the operation's own
// handler, with all registers back in the core.
#pragma once

#include <memory>

#include "decoded_code.h"

namespace pexim {

class Translator {
 public:
  /// Null on hosts whose code it doesn't know.
  static std::unique_ptr<Translator> create(const Core& core);
  virtual ~Translator() = default;

  /// Gives a block that runs often code of its own, together with those that it often jumps to, if that is
  /// worth it. The code changes every register but the stack pointer.
  virtual void translate(const Core::Op* block, Core::Context& context) = 0;
  /// Forgets all code that holds a block, or simply all. The blocks that had it get their handlers back.
  virtual void forget(const Core::Op* block) = 0;
  virtual void forget() = 0;
};

}  // namespace pexim
