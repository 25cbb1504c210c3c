// The bus behaviours that take a transaction at a time, for callers without a generator.
#pragma once

#include "bus/ports.h"

namespace tq {

/// Serves "read", "write", "debugRead" and "debugWrite" of the port by its own "doReadAccess" and
/// "doWriteAccess".
void serveWholeTransactions(Bus& port);

}  // namespace tq
