// How a memory page serves rare accesses: cache maintenance, atomic operations and requests for host memory.
// All accesses come here if the slave tracks writes, or if the page has a latency or is watched for writes.
#include <array>
#include <utility>

#include "bus/access_kind.h"
#include "bus/bus_slave.h"
#include "bus/far_atomic.h"
#include "bus/pieces.h"

namespace tq {

template <class Access>
Tx_Result MemoryPage::accessSpecially(uint64_t address, DataTransferRecord& record) {
  const Part& part = partAt(address);
  if (record.bytes() > part.range.last - address + 1) {
    return serveInPieces(
        address, record, [this](uint64_t at) { return partAt(at).range.last; },
        [&](uint64_t at, DataTransferRecord& piece) { return accessSpecially<Access>(at, piece); });
  }
  const slave_config_t& config = slave_.config_;
  const Operation operation = record.extras ? record.extras->operation : Operation::Default;
  if (!(config.kindMask >> accessKind(operation, *record.attributes) & 1))
    return record.finish(Tx_Result::OK);

  far_atomic::Operation* const atomic = record.atomic();
  const bool isOrdinary = record.attributes->requestClass() == 0;
  if (atomic && !config.deviceAtomicsAllowed && !config.atomicsServed) return Tx_Result::WONT_PREFETCH;

  switch (part.mode<Access>()) {
    case accessMode::Memory:
      if (atomic && config.atomicsServed && part.writeMode == accessMode::Memory) {
        return performAtomic(address, record, *atomic);
      }
      return isOrdinary ? accessMemorySpecially<Access>(part, address, record) : Tx_Result::WONT_PREFETCH;
    case accessMode::Device:
      if (!isOrdinary && !config.deviceAtomicsAllowed) return Tx_Result::WONT_PREFETCH;
      return accessDevice<Access>(address, record);
    case accessMode::Abort:
      if (!atomic) break;
      atomic->fail(Tx_Result::SLVERR);
      return Tx_Result::WONT_PREFETCH;
    case accessMode::Ignore:
      if (!atomic) break;
      atomic->answer(std::array<uint8_t, 16>{}.data());
      return Tx_Result::WONT_PREFETCH;
  }
  return access<Access>(address, record);
}

template <class Access>
Tx_Result MemoryPage::accessMemorySpecially(const Part& part, uint64_t address, DataTransferRecord& record) {
  const slave_config_t& config = slave_.config_;
  if (record.extras && isForTheDevice(record.extras->operation) && record.beats > 0) {
    return accessDevice<Access>(address, record);
  }
  if (record.extras && record.extras->asksForHostMemory) {
    offerHostMemory<Access>(address, record);
    return Tx_Result::OK;
  }
  if (record.beats == 0 && config.trackUnwrittenReads) {
    return config.zeroBeatAccessesServed ? Tx_Result::OK : Tx_Result::WONT_PREFETCH;
  }
  const bool isOnlyWatched = !hasLatency_ && !slave_.isSpecial();
  if (!Access::isRead || !isOnlyWatched)
    record.refuseDirectAccess();  // so that the next access also comes here
  if (record.beats == 0 || record.attributes->isExclusive())
    return accessMemory<Access>(part, address, record);

  if (config.trackUnwrittenReads) {
    if (!unwritten_) (unwritten_ = std::make_unique<std::bitset<kPageSize>>())->set();
    if constexpr (Access::isRead) {
      reportUnwritten(address, record);
    } else {
      for (uint64_t at = 0; at < record.bytes(); ++at) unwritten_->reset(address - base_ + at);
    }
  }
  if (record.extras) record.extras->latency += record.bytes() * part.latency<Access>();
  const Tx_Result result = accessMemory<Access>(part, address, record);
  if (!Access::isRead) reportWrite();
  return result;
}

Tx_Result MemoryPage::performAtomic(uint64_t address, const DataTransferRecord& record,
                                    far_atomic::Operation& operation) {
  const Part& part = partWithStorage(address);
  uint8_t* const memory = part.writable + (address - part.range.first);
  operation.serve(memory);
  isWritten_ = true;
  slave_.traceAtomic(address, *record.attributes, operation, memory);
  reportWrite();
  return Tx_Result::WONT_PREFETCH;  // the answer is in the operation
}

template <class Access>
void MemoryPage::offerHostMemory(uint64_t address, DataTransferRecord& record) {
  const bool mustSeeAccesses = record.attributes->isExclusive() || slave_.config_.trackUnwrittenReads;
  if (!record.directRequested || mustSeeAccesses) return record.refuseDirectAccess();
  AccessExtras& extras = *record.extras;
  if (extras.wantedBytes > kPageSize) {
    if (!slave_.openBlock(base_, extras.wantedBytes)) return record.refuseDirectAccess();
    extras.offeredBytes = extras.wantedBytes;
  }
  if constexpr (Access::isRead) {
    if (extras.readOnlyDirect) {
      // From now on, every write to the page must be noticed. Masters that use a whole block directly would
      // write unnoticed.
      if (slave_.storage_.isOpen(base_)) return record.refuseDirectAccess();
      if (!std::exchange(isWatched_, true)) slave_.takeBack(Range::page(base_));
    }
    extras.readOnlyDirect = isWatched_;
  } else {
    reportWrite();
  }
  const Part& part = partWithStorage(address);
  record.directWindow = part.range;
  if constexpr (Access::isRead) {
    record.directReadPtr = part.readable;
  } else {
    record.directWritePtr = part.writable;
    isWritten_ = true;
  }
  extras.directLatency = part.template latency<Access>();
  hasDirectUsers_ = true;
}

void MemoryPage::reportWrite() {
  if (std::exchange(isWatched_, false)) slave_.takeBack(Range::page(base_));
}

/// Reports each beat with bytes that were never written.
void MemoryPage::reportUnwritten(uint64_t address, const DataTransferRecord& record) {
  const uint32_t size = record.beatSize();
  for (uint64_t beat = address; beat < address + record.bytes(); beat += size) {
    uint64_t masks[2] = {};
    for (uint32_t byte = 0; byte < size; ++byte) {
      if (!unwritten_->test((beat & ~uint64_t{size - 1}) - base_ + byte)) continue;
      masks[byte / 8] |= uint64_t{0xFF} << byte % 8 * 8;
    }
    if (masks[0] | masks[1]) slave_.uninitializedRead_.fire(beat, size * 8, masks[0], masks[1]);
  }
}

template Tx_Result MemoryPage::accessSpecially<AccessRead>(uint64_t, DataTransferRecord&);
template Tx_Result MemoryPage::accessSpecially<AccessWrite>(uint64_t, DataTransferRecord&);

}  // namespace tq
