// Texts for accesses, results and snoops, as messages and traces show them.
#pragma once

#include <ostream>
#include <string>

#include "bus/snoop_request.h"
#include "bus/transaction.h"

namespace tq {

const char* nameOf(Tx_Result result);
const char* nameOf(Operation operation);
inline std::ostream& operator<<(std::ostream& out, Tx_Result result) { return out << nameOf(result); }
inline std::ostream& operator<<(std::ostream& out, Operation operation) { return out << nameOf(operation); }

/// The master, the address, the beats and the attributes of an access:
/// "id:3-s-0000000020000010-4Bx2-iSP-ic0-oc0".
std::string describeAccess(uint64_t address, const DataTransferRecord& record);

/// Combines the results of two parts of an access. The first failure counts, but others replace EXABORT.
Tx_Result merge(Tx_Result first, Tx_Result second);

}  // namespace tq

namespace KWO {

/// The answer of the caches, such as "PassClean-Shared-DataTransfer".
std::string describeResponse(uint32_t response);
std::ostream& operator<<(std::ostream& out, const SnoopRequest& request);

}  // namespace KWO
