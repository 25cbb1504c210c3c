// Tells the masters behind a port that the way to some addresses has changed.
#pragma once

#include <vector>

#include "bus/ports.h"

namespace tq {

class MapChanges {
 public:
  explicit MapChanges(Bus& upstream) : upstream_(upstream) {}

  /// Whoever hears of a change may cause the next one: it is told as soon as the present one has been.
  void tell(Range changed);

 private:
  Bus& upstream_;
  std::vector<Range> untold_;
  bool isTelling_ = false;
};

}  // namespace tq
