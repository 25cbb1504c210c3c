#include "bus/memory_page.h"

#include <array>
#include <bit>

#include "bus/bus_slave.h"
#include "bus/device_call.h"
#include "bus/pieces.h"

namespace tq {

namespace {

/// Most accesses are one word; a copy of known size is a single instruction.
void copy(uint8_t* to, const uint8_t* from, uint64_t size) {
  switch (size) {
    case 0:  // the access only looks for the route
      return;
    case 1:
      *to = *from;
      return;
    case 2:
      std::memcpy(to, from, 2);
      return;
    case 4:
      std::memcpy(to, from, 4);
      return;
    case 8:
      std::memcpy(to, from, 8);
      return;
    default:
      std::memcpy(to, from, size);
  }
}

}  // namespace

MemoryPage::MemoryPage(BusSlave& slave, uint64_t base) : slave_(slave), base_(base) { findParts(); }

void MemoryPage::findParts() {
  parts_.clear();
  hasLatency_ = false;
  slave_.regions_.visit(Range::page(base_), [this](Range range, const SlaveRegion& region) {
    uint8_t* own = storage_ ? storage_ + (range.first - base_) : nullptr;
    hasLatency_ |= region.readLatency || region.writeLatency;
    parts_.push_back(
        {range, region.readMode, region.writeMode,
         region.readStorage ? reinterpret_cast<const uint8_t*>(region.readStorage + range.first) : own,
         region.writeStorage ? reinterpret_cast<uint8_t*>(region.writeStorage + range.first) : own,
         region.readLatency, region.writeLatency});
  });
}

void MemoryPage::regionsChanged() {
  const auto endPoints = [this] {
    return std::array{hasLatency_, isDevice<AccessRead>(), isDevice<AccessWrite>()};
  };
  const auto before = endPoints();
  findParts();
  if (std::exchange(hasDirectUsers_, false) || before != endPoints()) slave_.takeBack(Range::page(base_));
}

void MemoryPage::fill() {
  if (storage_ && !isWritten_) slave_.fillPage(storage_);
}

void MemoryPage::forgetContents() {
  isWritten_ = false;
  fill();
  isWritten_ = slave_.storage_.isOpen(base_);
}

const MemoryPage::Part& MemoryPage::partAt(uint64_t address) const {
  const Part* part = parts_.data();
  while (part->range.last < address) ++part;
  return *part;
}

const MemoryPage::Part& MemoryPage::partWithStorage(uint64_t address) {
  const Part& part = partAt(address);
  if (part.readable && part.writable) return part;
  storage_ = slave_.storage_.take(base_);
  isWritten_ = slave_.storage_.isOpen(base_);
  fill();
  findParts();
  return partAt(address);
}

template <class Access>
Tx_Result MemoryPage::access(uint64_t address, DataTransferRecord& record) {
  const Part& part = partAt(address);
  if (record.bytes() > part.range.last - address + 1) {
    return serveInPieces(
        address, record, [this](uint64_t at) { return partAt(at).range.last; },
        [&](uint64_t at, DataTransferRecord& piece) { return access<Access>(at, piece); });
  }
  switch (part.mode<Access>()) {
    case accessMode::Memory:
      return accessMemory<Access>(part, address, record);
    case accessMode::Device:
      return accessDevice<Access>(address, record);
    case accessMode::Abort:
      return record.finish(Tx_Result::SLVERR);
    case accessMode::Ignore:
      break;
  }
  if (Access::isRead && record.bytes() > 0) std::memset(record.data, 0, record.bytes());
  return record.finish(Tx_Result::OK);
}

template <class Access>
Tx_Result MemoryPage::accessMemory(const Part& found, uint64_t address, DataTransferRecord& record) {
  if (record.attributes->isExclusive()) {
    if (slave_.config_.exclusivesServed) return accessDevice<Access>(address, record);
    // Without a monitor on the route, nobody knows whether the access is still exclusive.
    slave_.unmonitoredExclusive_.fire(address, record.attributes->isNonSecure(), Access::isRead);
    return record.finish(Tx_Result::EXABORT);
  }
  const Part& part = found.readable && found.writable ? found : partWithStorage(address);
  const uint64_t offset = address - part.range.first;
  if constexpr (Access::isRead) {
    copy(record.data, part.readable + offset, record.bytes());
  } else {
    copy(part.writable + offset, record.data, record.bytes());
    isWritten_ = true;
  }
  if (record.directRequested && part.range == Range::page(base_)) {
    record.directWindow = part.range;
    if constexpr (Access::isRead) {
      record.directReadPtr = part.readable;
    } else {
      record.directWritePtr = part.writable;
    }
    hasDirectUsers_ = true;
  }
  return record.finish(Tx_Result::OK);
}

template <class Access>
Tx_Result MemoryPage::accessDevice(uint64_t address, DataTransferRecord& record) {
  if (!record.isSingleBeat()) {
    if (record.beats == 0 && !slave_.config_.zeroBeatAccessesServed) return Tx_Result::WONT_PREFETCH;
    if (record.beatResults && record.beatSize() > slave_.maxAccessWidth_) {
      return accessDeviceInNarrowBeats<Access>(address, record);
    }
  }
  const uint32_t resets = slave_.resets_;
  const Tx_Result result = callForEachBeat<Access>(slave_.device_, address, record);
  if (record.directReadPtr || record.directWritePtr) hasDirectUsers_ = true;  // the device's own memory
  return resets == slave_.resets_ ? result : Tx_Result::RESET_OCCURRED;
}

template <class Access>
Tx_Result MemoryPage::accessDeviceInNarrowBeats(uint64_t address, DataTransferRecord& record) {
  const uint32_t width = slave_.maxAccessWidth_, parts = record.beatSize() / width;
  std::vector<uint8_t> results(size_t{parts} * record.beats);
  DataTransferRecord narrow = record;
  narrow.widthCode = std::countr_zero(width);
  narrow.beats = record.beats * parts;
  narrow.beatResults = results.data();
  const Tx_Result result = accessDevice<Access>(address, narrow);
  for (uint32_t beat = 0; beat < record.beats; ++beat) {
    const auto first = results.begin() + size_t{beat} * parts;
    record.beatResults[beat] = std::max<uint8_t>(1, *std::max_element(first, first + parts));
  }
  record.beatsDone = record.beats;
  return result;
}

bool MemoryPage::isSpecial() const { return hasLatency_ || isWatched_ || slave_.isSpecial(); }

const uint8_t* MemoryPage::readStorage(uint64_t address, uint64_t& end) {
  const Part& part = partWithStorage(address);
  end = part.range.last + 1;
  return part.readable + (address - part.range.first);
}

uint8_t* MemoryPage::writeStorage(uint64_t address, uint64_t& end) {
  reportWrite();
  // A processor may have translated code from this page.
  if (std::exchange(hasDirectUsers_, false) || slave_.storage_.isOpen(base_))
    slave_.takeBack(Range::page(base_));
  const Part& part = partWithStorage(address);
  end = part.range.last + 1;
  isWritten_ = true;
  return part.writable + (address - part.range.first);
}

// Used by special_access.cpp.
template Tx_Result MemoryPage::access<AccessRead>(uint64_t, DataTransferRecord&);
template Tx_Result MemoryPage::access<AccessWrite>(uint64_t, DataTransferRecord&);
template Tx_Result MemoryPage::accessMemory<AccessRead>(const Part&, uint64_t, DataTransferRecord&);
template Tx_Result MemoryPage::accessMemory<AccessWrite>(const Part&, uint64_t, DataTransferRecord&);
template Tx_Result MemoryPage::accessDevice<AccessRead>(uint64_t, DataTransferRecord&);
template Tx_Result MemoryPage::accessDevice<AccessWrite>(uint64_t, DataTransferRecord&);

}  // namespace tq
