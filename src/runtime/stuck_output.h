// Lets a run that is to end do so though somebody reads nothing of what it writes.
#pragma once

#include <stop_token>
#include <string>

namespace scx {

/// Until it is told to stop: whoever waits to write output to a pipe or a terminal from which nobody has
/// taken anything for 3 s goes on, and fails as on a full disk. Standard error tells that, after `reason`.
void releaseStuckWriters(std::stop_token stop, const std::string& reason);

}  // namespace scx
