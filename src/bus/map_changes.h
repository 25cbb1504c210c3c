// Tells the masters behind a port that the route to some addresses has changed.
#pragma once

#include <vector>

#include "bus/ports.h"

namespace tq {

class MapChanges {
 public:
  explicit MapChanges(Bus& upstream) : upstream_(upstream) {}

  /// A master may cause another change while it is being told about this one. That change is reported next.
  void report(Range changed);

 private:
  Bus& upstream_;
  std::vector<Range> unreported_;
  bool isReporting_ = false;
};

}  // namespace tq
