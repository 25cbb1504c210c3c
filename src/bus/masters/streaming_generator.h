// Reads a range of addresses from one end to the other. Where it can, it hands out the memory itself, so that
// a stream costs one bus access for each page:
//
//   stream->setStreamRange(base, size);
//   stream->seek(base);
//   const uint8_t* data;
//   for (uint64_t length = wanted; stream->readChunk(data, length); length = wanted) use(data, length);
#pragma once

#include <array>

#include "bus/masters/transaction_generator.h"
#include "framework/write_snooper.h"

namespace tq {

class StreamingTransactionGenerator : public TransactionGeneratorBase {
 public:
  using TransactionGeneratorBase::TransactionGeneratorBase;
  ~StreamingTransactionGenerator();

  /// Something of the owner's.
  void setContext(void* context) { context_ = context; }
  void* getContext() const { return context_; }

  /// Another range than the present one has to be sought in first.
  void setStreamRange(uint64_t base, uint64_t size);
  /// The next chunk starts there. Outside the range there is none.
  void seek(uint64_t address);
  /// At most `length` bytes, and not beyond the end of a page. They are good until the next call or a change
  /// of the bus. False, with null and 0, when there are no more or the bus refuses them.
  bool readChunk(const uint8_t*& data, uint64_t& length);

  void setAttributes(const TransactionAttributes& attributes);
  /// Every chunk is read over the bus.
  void setPrefetchDisabled(bool disabled) { takesHostMemory_ = !disabled; }

 private:
  const uint8_t* hostMemory();
  const uint8_t* readOverBus(uint64_t length);

  TransactionAttributes attributes_;
  RouteTable<AccessRead>* routes_ = nullptr;  // null until first used
  Range range_;
  uint64_t position_ = 0;
  bool isInRange_ = false;
  bool takesHostMemory_ = true;
  kt::WriteSnooper::Query written_;  // of the host page that is being read
  std::array<uint8_t, kPageSize> copy_;
  void* context_ = nullptr;
};

}  // namespace tq
