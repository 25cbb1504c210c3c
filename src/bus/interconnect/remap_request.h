// The question that a bus mapper puts to its controller: where shall this access go? The answer holds for
// every access of the same attributes to the page, until the controller calls `allBusMapChanging`.
#pragma once

#include <unordered_set>

#include "bus/channel.h"

namespace tq {

// Answers. Others are the index of an output. A refusal is never remembered, so every refused access is seen.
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
  /// Masters that come by here look for another way.
  virtual ~RemapTransactionIntermediary();
  virtual Tx_Result read(uint64_t address, DataTransferRecord& record, Downstream& downstream) = 0;
  virtual Tx_Result write(uint64_t address, DataTransferRecord& record, Downstream& downstream) = 0;
  /// A way that a master had kept no longer holds. Those for a single access end without a word.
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
  const uint32_t input = 0;  // by which the access came, where a mapper has several
  const bool isRead;         // and nothing else: an atomic operation also writes

  uint64_t page() const { return Range::page(address).first; }

  /// All accesses to the page go through the intermediary.
  RemapTransactionIntermediary* intermediary = nullptr;
  // They see every access of their kind on its way, and may keep it from getting direct access.
  Channel<AccessRead>::Handler* readObserver = nullptr;
  Channel<AccessWrite>::Handler* writeObserver = nullptr;
};

}  // namespace tq
