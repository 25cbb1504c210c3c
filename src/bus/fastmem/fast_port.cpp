#include "bus/fastmem/fast_port.h"

#include <cstring>

#include "bus/far_atomic.h"
#include "bus/single_access.h"

namespace FastRAM {

using tq::AccessRead;
using tq::AccessWrite;
using tq::DownstreamRequest;
using tq::Range;
using tq::Tx_Result;

namespace {

/// The end of a channel to a page of fast memory.
template <class Access>
class FastPage final : public tq::Channel<Access>::Handler {
 public:
  FastPage(BusMaster& store, uint8_t* host) : store_(store), host_(host) {}

  Tx_Result handle(DownstreamRequest<Access>& request) override {
    tq::DataTransferRecord& record = *request.record;
    const tq::TransactionAttributes& attributes = request.attributes();
    record.attributes = &attributes;
    const std::span<uint8_t> memory(host_ + request.address % tq::kPageSize, record.bytes());
    if (far_atomic::Operation* atomic = record.atomic()) {
      atomic->serve(memory.data());
      return Tx_Result::WONT_PREFETCH;
    }
    if constexpr (Access::isRead) {
      if (attributes.isExclusive()) store_.loadExclusive(attributes.masterId, memory);
      std::memcpy(record.data, memory.data(), memory.size());
    } else if (attributes.isExclusive()) {
      const bool isDone = store_.storeExclusive(attributes.masterId, memory, record.data);
      return record.finish(isDone ? Tx_Result::OK : Tx_Result::EXABORT);
    } else {
      std::memcpy(memory.data(), record.data, memory.size());
    }
    if (record.directRequested && !attributes.isExclusive()) {
      record.directWindow = Range::page(request.address);
      record.directReadPtr = Access::isRead ? host_ : nullptr;
      record.directWritePtr = Access::isRead ? nullptr : host_;
    }
    return record.finish(Tx_Result::OK);
  }

 private:
  BusMaster& store_;
  uint8_t* const host_;
};

}  // namespace

FastPort::FastPort(BusMaster& store, tq::Bus& bus) : store_(store), bus_(bus) {
  doReadAccess.addBinding([this](DownstreamRequest<AccessRead>* request) { return access(*request); });
  doWriteAccess.addBinding([this](DownstreamRequest<AccessWrite>* request) { return access(*request); });
}

template <class Access>
Tx_Result FastPort::access(DownstreamRequest<Access>& request) {
  // All but plain reads and writes must take the bus, unless the store has memory of its own.
  const bool isPlain = !request.attributes().isExclusive() && !request.record->isSpecial();
  if (isPlain || store_.hasOwnMemory()) {
    uint8_t* const host =
        store_.page(request.address, [&](Range slab) { return askPlatform(request.attributes(), slab); });
    if (host) {
      const Range page = Range::page(request.address);
      request.translate(page, page.first);
      request.channel->ownedHandler = std::make_unique<FastPage<Access>>(store_, host);
      return request.arrive(*request.channel->ownedHandler);
    }
  }
  return bus_.doAccess<Access>()(&request);
}

uint8_t* FastPort::askPlatform(const tq::TransactionAttributes& attributes, Range slab) {
  const auto offer = [&]<class Access>(Access) -> const uint8_t* {
    tq::AccessExtras extras{.asksForHostMemory = true, .wantedBytes = slab.size()};
    tq::DataTransferRecord question{.beats = 0, .directRequested = true, .extras = &extras};
    tq::accessOnce<Access>(bus_, attributes, slab.first, question);
    if (extras.offeredBytes < slab.size()) return nullptr;
    return Access::isRead ? question.directReadPtr : question.directWritePtr;
  };
  const uint8_t* const host = offer(AccessWrite());
  return host == offer(AccessRead()) ? const_cast<uint8_t*>(host) : nullptr;
}

}  // namespace FastRAM
