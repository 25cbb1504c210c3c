#include "bus/serve_bus.h"

#include "bus/single_access.h"

namespace tq {

namespace {

template <class Access>
Tx_Result serve(Bus& port, const Transaction<Access>& transaction, bool debug) {
  TransactionAttributes attributes = transaction.attributes();
  attributes.set(TransactionAttributes::kDebug, debug);
  transaction.record->refuseDirectAccess();
  return accessOnce<Access>(port, attributes, transaction.address, *transaction.record);
}

}  // namespace

void serveWholeTransactions(Bus& port) {
  port.read.addBinding([&port](ReadTransaction transaction) { return serve(port, transaction, false); });
  port.write.addBinding([&port](WriteTransaction transaction) { return serve(port, transaction, false); });
  port.debugRead.addBinding([&port](ReadTransaction transaction) { return serve(port, transaction, true); });
  port.debugWrite.addBinding(
      [&port](WriteTransaction transaction) { return serve(port, transaction, true); });
}

}  // namespace tq
