#include "bus/map_changes.h"

namespace tq {

void MapChanges::tell(Range changed) {
  if (changed.empty() || upstream_.busMapChanged.isUnbound()) return;
  if (isTelling_) return untold_.push_back(changed);
  isTelling_ = true;
  upstream_.busMapChanged(changed.first, changed.size());
  // If a bus leads back to itself, every change returns here. To end this, the last report covers everything.
  constexpr size_t kMost = 64;
  for (size_t next = 0; next < untold_.size(); ++next) {
    const Range range = next < kMost ? untold_[next] : Range::all();
    upstream_.busMapChanged(range.first, range.size());
    if (next == kMost) break;
  }
  untold_.clear();
  isTelling_ = false;
}

}  // namespace tq
