// The kinds of access: slaves and bridges serve only those that their configuration selects.
#pragma once

#include <algorithm>

#include "bus/transaction.h"

namespace tq {

/// The operation whose bit in `slave_config_t::kindMask` counts. Without sharing, ReadOnce, ReadClean and the
/// like count as ReadNoSnoop: only other masters could tell the difference.
inline uint32_t accessKind(Operation operation, const TransactionAttributes& attributes) {
  // The number of an Operation for each Operation: without sharing, and with it.
  static constexpr uint8_t kinds[2][24] = {
      {0, 0, 0, 0, 0, 0, 6, 7, 8, 21, 21, 11, 11, 11, 11, 11, 11, 21, 18, 19, 20, 21, 22, 23},
      {1, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23}};
  const bool isShared = attributes.shareability() == 1 || attributes.shareability() == 2;
  return kinds[isShared][std::min(static_cast<uint32_t>(operation), 23u)];
}

/// True for cache maintenance and barriers: only the device behind a slave knows what they mean.
constexpr bool isForTheDevice(Operation operation) {
  switch (operation) {
    case Operation::CleanShared:
    case Operation::CleanInvalid:
    case Operation::MakeInvalid:
    case Operation::CleanUnique:
    case Operation::MakeUnique:
    case Operation::Evict:
    case Operation::MemoryBarrier:
    case Operation::SynchronisationBarrier:
      return true;
    default:
      return false;
  }
}

}  // namespace tq
