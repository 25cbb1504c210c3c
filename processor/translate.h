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

  /// The code of a block and of those that it often jumps to; null if it isn't worth it. It runs until
  /// forget(), and changes every register but the stack pointer.
  virtual Core::Op::Handler translate(const Core::Op* block, Core::Context& context) = 0;
  virtual void forget() = 0;
  /// True when so much code has piled up that it is better to start anew.
  virtual bool isFull() const = 0;
};

}  // namespace pexim
