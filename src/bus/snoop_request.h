// Snoops: what a target asks the caches of the masters above it, before it answers an access to bytes that
// they may hold.
#pragma once

#include "bus/transaction.h"

namespace KWO {

/// Each cache on the way adds its answer. A master hears the question once for each way that leads from it to
/// the target, and addresses often have several.
struct SnoopRequest {
  // Bits of the response.
  static constexpr uint32_t kDataTransfer = 1;  // `data` holds the whole cache line
  static constexpr uint32_t kError = 2;
  static constexpr uint32_t kPassDirty = 4;  // whoever asks has to write the line back
  static constexpr uint32_t kIsShared = 8;   // the cache keeps a copy
  static constexpr uint32_t kWasUnique = 16;

  static constexpr uint64_t kNonSecure = uint64_t{1} << 63;  // in `start` and `end`
  static constexpr uint64_t kAddress = kNonSecure / 2 - 1;

  tq::Operation operation = tq::Operation::NoOperation;
  uint8_t* data = nullptr;
  uint64_t start = 1;
  uint64_t end = 0;  // the last byte
  uint32_t response = 0;
  uint32_t shareability = 0;
  tq::Operation cause = tq::Operation::Default;  // the access that made the target ask

  bool isNonSecure() const { return start & kNonSecure; }
  uint64_t size() const { return end < start ? 0 : end - start + 1; }
};

}  // namespace KWO
