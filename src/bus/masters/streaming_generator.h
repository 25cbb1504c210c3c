// Reads a range of addresses from start to end. If possible, it returns pointers to the memory itself, so
// that a stream costs one bus access per page:
//
//   stream->setStreamRange(base, size);
//   stream->seek(base);
//   const uint8_t* data;
//   for (uint64_t length = wanted; stream->readChunk(data, length); length = wanted) use(data, length);
#pragma once

#include <array>

#include "bus/masters/transaction_generator.h"
#include "foundations/write_snooper.h"

namespace tq {

class StreamingTransactionGenerator : public TransactionGeneratorBase {
 public:
  using TransactionGeneratorBase::TransactionGeneratorBase;
  ~StreamingTransactionGenerator();

  /// Any pointer that the owner wants to keep here.
  void setContext(void* context) { context_ = context; }
  void* getContext() const { return context_; }

  /// If the range changes, call seek() before the next chunk.
  void setStreamRange(uint64_t base, uint64_t size);
  /// Sets the start of the next chunk. Outside the range, there is none.
  void seek(uint64_t address);
  /// Returns at most `length` bytes, up to the end of a page. They are valid until the next call or a change
  /// of the bus. Returns false, with null and 0, if there are no more or the bus refuses them.
  bool readChunk(const uint8_t*& data, uint64_t& length);

  void setAttributes(const TransactionAttributes& attributes);
  /// If disabled, every chunk is read over the bus.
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
