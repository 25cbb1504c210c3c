#include "bus/masters/streaming_generator.h"

#include <algorithm>
#include <bit>

namespace tq {

StreamingTransactionGenerator::~StreamingTransactionGenerator() {
  kt::WriteSnooper::instance().rewatch(written_, nullptr);
}

void StreamingTransactionGenerator::setStreamRange(uint64_t base, uint64_t size) {
  const Range range = Range::ofSize(base, size);
  if (range == range_) return;
  range_ = range;
  isInRange_ = false;
}

void StreamingTransactionGenerator::seek(uint64_t address) {
  position_ = address;
  isInRange_ = range_.contains(address);
}

void StreamingTransactionGenerator::setAttributes(const TransactionAttributes& attributes) {
  attributes_ = attributes;
  routes_ = nullptr;
}

bool StreamingTransactionGenerator::readChunk(const uint8_t*& data, uint64_t& length) {
  const uint64_t wanted = std::exchange(length, 0);
  data = nullptr;
  if (!isInRange_ || wanted == 0) return false;
  const uint64_t last = std::min(range_.last, Range::page(position_).last);
  const uint64_t available = std::min(wanted - 1, last - position_) + 1;
  if (!routes_) routes_ = &master_.routes(attributes_).read;
  data = hostMemory();
  if (!data) data = readOverBus(available);
  if (!data) return false;
  length = available;
  isInRange_ = range_.last - position_ >= available;
  position_ += available;
  return true;
}

const uint8_t* StreamingTransactionGenerator::hostMemory() {
  const uint8_t* const host = takesHostMemory_ ? routes_->direct(position_, 1) : nullptr;
  kt::WriteSnooper& snooper = kt::WriteSnooper::instance();
  if (!host || !snooper.isActive()) return host;
  return written_.isFor(host) && !snooper.isWritten(written_) ? host : nullptr;
}

/// This may show the master where the host memory is. If so, returns that memory, and watches it for writes.
const uint8_t* StreamingTransactionGenerator::readOverBus(uint64_t length) {
  const int widthCode = std::countr_zero(position_ | length | 8);
  DataTransferRecord record{
      .data = copy_.data(), .beats = static_cast<uint32_t>(length >> widthCode), .widthCode = widthCode};
  if (routes_->access(position_, record) != Tx_Result::OK) return nullptr;
  const uint8_t* const host = takesHostMemory_ ? routes_->direct(position_, 1) : nullptr;
  const bool isWholePage = reinterpret_cast<uintptr_t>(host) % kPageSize == position_ % kPageSize;
  kt::WriteSnooper::instance().rewatch(written_, host && isWholePage ? host : nullptr);
  return host ? host : copy_.data();
}

}  // namespace tq
