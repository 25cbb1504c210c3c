// Tells the masters behind a port that the route to some addresses has changed.
#pragma once

#include <vector>

#include "bus/ports.h"

namespace tq {

class MapChanges {
 public:
  explicit MapChanges(Bus& upstream) : upstream_(upstream) {}

  /// A master may cause another change while it is being told about this one. That change is reported next.
  void tell(Range changed);

 private:
  Bus& upstream_;
  std::vector<Range> untold_;
  bool isTelling_ = false;
};

}  // namespace tq
