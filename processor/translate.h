// Translates blocks that run often into host code. Its entry replaces the handler of the block's first
// operation.
#pragma once

#include <memory>

#include "decoded_code.h"

namespace pexim {

class Translator {
 public:
  /// Returns null on hosts other than x86-64, and in builds without libasmjit-dev.
  static std::unique_ptr<Translator> create(const Core& core);
  virtual ~Translator() = default;

  /// Translates a block, together with those that it often jumps to, if that is worth it.
  virtual void translate(const Core::Op* block, Core::Context& context) = 0;
  /// Frees the host code that contains a block, or all host code. The blocks get their own handlers back.
  virtual void forget(const Core::Op* block) = 0;
  virtual void forget() = 0;
};

}  // namespace pexim
