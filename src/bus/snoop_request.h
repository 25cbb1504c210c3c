// Snoops: before a target serves an access to bytes that caches may hold, it asks the masters above it.
#pragma once

#include "bus/transaction.h"

namespace KWO {

/// Each cache on the way adds its answer. A master gets the request once for each route from it to the
/// target, and there are often several.
struct SnoopRequest {
  // Bits of the response.
  static constexpr uint32_t kDataTransfer = 1;  // `data` holds the whole cache line
  static constexpr uint32_t kError = 2;
  static constexpr uint32_t kPassDirty = 4;  // the requester must write the line back
  static constexpr uint32_t kIsShared = 8;   // the cache keeps a copy
  static constexpr uint32_t kWasUnique = 16;

  static constexpr uint64_t kNonSecure = uint64_t{1} << 63;  // in `start` and `end`
  static constexpr uint64_t kAddress = kNonSecure / 2 - 1;   // the bit between them is reserved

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
