// Lets a run end even if nobody reads its output.
#pragma once

#include <stop_token>
#include <string>

namespace scx {

/// Works until `stop` is requested. If nobody has read from a pipe or terminal for 3 s, all writes to it
/// fail, as on a full disk, even those that have begun. Standard error then gets a message, after `reason`.
void releaseStuckWriters(std::stop_token stop, const std::string& reason);

}  // namespace scx
