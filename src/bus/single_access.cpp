#include "bus/single_access.h"

#include "bus/channel.h"
#include "bus/pieces.h"

namespace tq {

namespace {

/// Converts the window of the offered host memory from the target's addresses to the caller's.
template <class Access>
void offerToCaller(const Channel<Access>& channel, DataTransferRecord& record) {
  if (record.directWindow.empty()) return;
  const Range offered = channel.atMaster(record.directWindow);
  record.directWindow = offered & channel.window;
  if (record.directWindow.empty()) return record.forgetHostMemory();
  const uint64_t skipped = record.directWindow.first - offered.first;
  if (record.directReadPtr) record.directReadPtr += skipped;
  if (record.directWritePtr) record.directWritePtr += skipped;
}

}  // namespace

template <class Access>
Tx_Result accessOnce(Bus& port, const TransactionAttributes& attributes, uint64_t address,
                     DataTransferRecord& record, uint32_t hops) {
  const uint64_t last = address + std::max<uint64_t>(record.bytes(), 1) - 1;
  if (last < address) return record.finish(Tx_Result::DECERR);
  auto again = [&](uint64_t at, DataTransferRecord& piece) {
    return accessOnce<Access>(port, attributes, at, piece, hops);
  };
  auto endOfPage = [](uint64_t at) { return Range::page(at).last; };
  if (last > endOfPage(address)) return serveInPieces(address, record, endOfPage, again);

  Channel<Access> channel(attributes);
  channel.reusable = false;
  record.forgetHostMemory();
  DownstreamRequest<Access> request(channel, address, record);
  request.hops = hops;
  const TransactionAttributes* const given = record.attributes;
  const Tx_Result result = port.doAccess<Access>()(&request);
  record.attributes = given;  // the target has replaced them with the channel's
  offerToCaller(channel, record);
  const uint64_t windowEnd = channel.window.last;
  if (result != kTooLong || last <= windowEnd) return result;
  return serveInPieces(
      address, record, [&](uint64_t at) { return at == address ? windowEnd : endOfPage(at); }, again);
}

template Tx_Result accessOnce<AccessRead>(Bus&, const TransactionAttributes&, uint64_t, DataTransferRecord&,
                                          uint32_t);
template Tx_Result accessOnce<AccessWrite>(Bus&, const TransactionAttributes&, uint64_t, DataTransferRecord&,
                                           uint32_t);

}  // namespace tq
