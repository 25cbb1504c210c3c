// An access that looks for its own route and doesn't keep the channel.
#pragma once

#include "bus/ports.h"

namespace tq {

/// For callers without a route table, and for special requests. The access may be misaligned and cross
/// borders, but an atomic operation can't be split: it fails. `hops` is the number of hops before the port.
template <class Access>
Tx_Result accessOnce(Bus& port, const TransactionAttributes& attributes, uint64_t address,
                     DataTransferRecord& record, uint32_t hops = 0);

}  // namespace tq
