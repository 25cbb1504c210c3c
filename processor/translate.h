// Gives blocks that run often host code of their own. Its entry takes the place of the first operation's
// handler.
#pragma once

#include <memory>

#include "decoded_code.h"

namespace pexim {

class Translator {
 public:
  /// Null on hosts whose code it doesn't know.
  static std::unique_ptr<Translator> create(const Core& core);
  virtual ~Translator() = default;

  /// Translates a block, together with those that it often jumps to, if that is worth it.
  virtual void translate(const Core::Op* block, Core::Context& context) = 0;
  /// Forgets the code that holds a block, or all code. The blocks that had it get their handlers back.
  virtual void forget(const Core::Op* block) = 0;
  virtual void forget() = 0;
};

}  // namespace pexim
