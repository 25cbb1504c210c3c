// What a bus mapper asks its controller: where should this access go? The answer is valid for every access to
// the page with the same attributes, until the controller calls `allBusMapChanging`.
#pragma once

#include <unordered_set>

#include "bus/channel.h"

namespace tq {

// Answers. Any other number is the index of an output. Refusals aren't remembered: each access asks again.
constexpr uint32_t kPass = 0;                 // to the first or only output
constexpr uint32_t kReadAsZero = 0xFFFFFFFE;  // and writes are dropped
constexpr uint32_t kBusError = 0xFFFFFFFF;

class IntermediatedPage;

/// The rest of the route, for an intermediary that lets an access pass.
class Downstream {
 public:
  virtual ~Downstream() = default;
  virtual const TransactionAttributes& attributes() const = 0;
  /// The access may be changed, or be a part of the original one, but must stay within the page.
  virtual Tx_Result pass(uint64_t address, DataTransferRecord& record) = 0;
};

/// Decides about every single access, if one answer for the whole page isn't enough.
class RemapTransactionIntermediary {
 public:
  RemapTransactionIntermediary() = default;
  RemapTransactionIntermediary(const RemapTransactionIntermediary&) = delete;
  RemapTransactionIntermediary& operator=(const RemapTransactionIntermediary&) = delete;
  /// Masters that went through it look for another route.
  virtual ~RemapTransactionIntermediary();
  virtual Tx_Result read(uint64_t address, DataTransferRecord& record, Downstream& downstream) = 0;
  virtual Tx_Result write(uint64_t address, DataTransferRecord& record, Downstream& downstream) = 0;
  /// A route that a master remembered is no longer valid. Not called for routes that served a single access.
  virtual void routeEnded(Downstream&) {}

 private:
  friend class IntermediatedPage;
  std::unordered_set<IntermediatedPage*> pages_;
};

class RemapRequest {
 public:
  /// Changes apply to everything behind the mapper.
  TransactionAttributes& attributes;
  const uint64_t address;
  const uint32_t input = 0;  // where the access came in, if the mapper has several
  const bool isRead;         // false for an atomic operation, which also writes

  uint64_t page() const { return Range::page(address).first; }

  /// If set, all accesses to the page go through it.
  RemapTransactionIntermediary* intermediary = nullptr;
  // If set, they see every access of their kind, and can refuse it direct access.
  Channel<AccessRead>::Handler* readObserver = nullptr;
  Channel<AccessWrite>::Handler* writeObserver = nullptr;
};

}  // namespace tq
