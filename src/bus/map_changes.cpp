#include "bus/map_changes.h"

namespace tq {

void MapChanges::report(Range changed) {
  if (changed.empty() || upstream_.busMapChanged.isUnbound()) return;
  if (isReporting_) return unreported_.push_back(changed);
  isReporting_ = true;
  upstream_.busMapChanged(changed.first, changed.size());
  // If a bus leads back to itself, every change returns here. To end this, the last report covers everything.
  constexpr size_t kMaxReports = 64;
  for (size_t next = 0; next < unreported_.size(); ++next) {
    const Range range = next < kMaxReports ? unreported_[next] : Range::all();
    upstream_.busMapChanged(range.first, range.size());
    if (next == kMaxReports) break;
  }
  unreported_.clear();
  isReporting_ = false;
}

}  // namespace tq
