// What a bus mapper asks its controller: where should this access go? The answer is valid for
// every access of the same attributes to the page, until the controller calls `allBusMapChanging`.
#pragma once

#include <unordered_set>

#include "bus/channel.h"

namespace tq {

// Answers. Any other number is the index of an output. Refusals aren't remembered: each access asks again.
constexpr uint32_t kPass = 0;                 // to the first or only output
constexpr uint32_t kReadAsZero = 0xFFFFFFFE;  // and writes are dropped
constexpr uint32_t kBusError = 0xFFFFFFFF;

class IntermediatedPage;

/// The rest of the way, for an intermediary that lets an access pass.
class Downstream {
 public:
  virtual ~Downstream() = default;
  virtual const TransactionAttributes& attributes() const = 0;
  /// The access may be changed or be a part of the original one, but it stays within the page.
  virtual Tx_Result pass(uint64_t address, DataTransferRecord& record) = 0;
};

/// Decides about every single access, where one answer for the whole page won't do.
class RemapTransactionIntermediary {
 public:
  RemapTransactionIntermediary() = default;
  RemapTransactionIntermediary(const RemapTransactionIntermediary&) = delete;
  RemapTransactionIntermediary& operator=(const RemapTransactionIntermediary&) = delete;
  /// Masters that went through it look for another way.
  virtual ~RemapTransactionIntermediary();
  virtual Tx_Result read(uint64_t address, DataTransferRecord& record, Downstream& downstream) = 0;
  virtual Tx_Result write(uint64_t address, DataTransferRecord& record, Downstream& downstream) = 0;
  /// A way that a master remembered is no longer valid. Not called for ways that served a single access.
  virtual void routeEnded(Downstream&) {}

 private:
  friend class IntermediatedPage;
  std::unordered_set<IntermediatedPage*> pages_;
};

class RemapRequest {
 public:
  /// What is changed here is changed for everyone behind the mapper.
  TransactionAttributes& attributes;
  const uint64_t address;
  const uint32_t input = 0;  // where the access came in, if the mapper has several
  const bool isRead;         // false for an atomic operation, which also writes

  uint64_t page() const { return Range::page(address).first; }

  /// All accesses to the page go through the intermediary.
  RemapTransactionIntermediary* intermediary = nullptr;
  // They see every access of their kind on its way, and may keep it from getting direct access.
  Channel<AccessRead>::Handler* readObserver = nullptr;
  Channel<AccessWrite>::Handler* writeObserver = nullptr;
};

}  // namespace tq
