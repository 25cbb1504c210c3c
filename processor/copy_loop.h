// A loop that only copies or fills memory upwards, as every C library has them. It is recognised when it is
// decoded, and most of its rounds are done at once.
#pragma once

#include <array>
#include <optional>

#include "decoded_code.h"

namespace pexim {

class CopyLoop {
 public:
  /// The loop that the operations are, if they are one.
  static std::optional<CopyLoop> find(const Core::Op* first, const Core::Op* end);

  /// Does as many whole rounds as stay within the pages and the cycles, but not the last one. Returns the
  /// cycles taken.
  int64_t run(Core& core, const Core::Context& context, int64_t remaining) const;

 private:
  struct Place {
    uint8_t base = 0;
    uint32_t offset = 0;
  };

  bool copies_ = false;  // else it fills
  bool extendsSign_ = false;
  uint32_t unit_ = 0;    // bytes in a round
  uint32_t length_ = 0;  // instructions in a round
  Place from_, to_;
  uint8_t value_ = 0;                // the register that is stored
  uint8_t left_ = 0, right_ = 0;     // the loop ends when these are equal
  std::array<int32_t, 33> steps_{};  // by which each register grows in a round
};

}  // namespace pexim
