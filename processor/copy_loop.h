// A loop that only copies or fills memory upwards, as in every C library. It is recognised when it is
// decoded, and most of its rounds are done at once.
#pragma once

#include <array>
#include <optional>

#include "decoded_code.h"

namespace pexim {

class CopyLoop {
 public:
  /// Returns the loop if the operations are one that copies or fills memory.
  static std::optional<CopyLoop> find(const Core::Op* first, const Core::Op* end);

  /// Does as many whole rounds as fit into the current pages and the remaining cycles, but never the last
  /// one. Returns the cycles taken.
  int64_t run(Core& core, const Core::Context& context, int64_t remaining) const;

 private:
  struct Place {
    uint8_t base = 0;
    uint32_t offset = 0;
  };

  bool copies_ = false;  // otherwise it fills
  bool extendsSign_ = false;
  uint32_t unit_ = 0;    // bytes in a round
  uint32_t length_ = 0;  // instructions in a round
  Place from_, to_;
  uint8_t value_ = 0;                // the register that is stored
  uint8_t left_ = 0, right_ = 0;     // the loop ends when these are equal
  std::array<int32_t, Core::kRegisters> steps_{};  // what a round adds to each register
};

}  // namespace pexim
