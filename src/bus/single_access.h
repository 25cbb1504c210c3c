// An access that finds its way for itself alone: nobody keeps its channel.
#pragma once

#include "bus/ports.h"

namespace tq {

/// For callers without a route table, and for special requests. It may be misaligned and lie across borders;
/// an atomic operation is never cut, but refused. `hops` were made before the port.
template <class Access>
Tx_Result accessOnce(Bus& port, const TransactionAttributes& attributes, uint64_t address,
                     DataTransferRecord& record, uint32_t hops = 0);

}  // namespace tq
