#include "bus/serve_bus.h"

#include "bus/pieces.h"

namespace tq {

namespace {

template <class Access>
Tx_Result serve(Bus& port, const Transaction<Access>& transaction, bool debug) {
  TransactionAttributes attributes = transaction.attributes();
  attributes.set(TransactionAttributes::kDebug, debug);
  auto send = [&](uint64_t address, DataTransferRecord& record) {
    Channel<Access> channel(attributes);
    DownstreamRequest<Access> request(channel, address, record);
    return port.doAccess<Access>()(&request);
  };
  DataTransferRecord& record = *transaction.record;
  if (record.bytes() == 0) return send(transaction.address, record);
  return serveInPieces(
      transaction.address, record, [](uint64_t at) { return Range::page(at).last; }, send);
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
