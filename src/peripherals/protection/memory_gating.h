// Decides for each block of a memory region which accesses may pass. A table has one bit for each block: 1
// marks it as non-secure. A window can limit the marks to a part of the region.
#pragma once

#include <cstdint>
#include <vector>

#include "bus/interconnect/remap_request.h"

class MemGating : private tq::RemapTransactionIntermediary {
 public:
  struct Access {
    uint64_t address;
    bool isRead;
    const tq::TransactionAttributes& attributes;
  };
  struct Layout {
    uint32_t blockConfig = 0;  // a block has 2^(blockConfig + 5) bytes
    uint64_t size = 0;         // of the region; addresses wrap there
    bool hasTable = true;
    bool hasWindow = false;
    uint32_t windowFirst = 0;
    uint32_t windowLast = 0;  // inclusive
  };

  /// Keeps the contents of the table. The caller must make the bus forget its routes.
  void configure(const Layout& layout);

  /// Decides about a new route. If the blocks of its page differ, every single access is checked again.
  uint32_t check(tq::RemapRequest& request);

  // The table, in words of 32 blocks. Words beyond its end read as zero.
  uint32_t tableWord(uint32_t index) const { return index < table_.size() ? table_[index] : 0; }
  void setTableWord(uint32_t index, uint32_t value) {
    if (index < table_.size()) table_[index] = value;
  }
  void clearTable() { std::fill(table_.begin(), table_.end(), 0); }

 protected:
  enum class Verdict { Pass, Refuse, RefuseAndReport };
  virtual Verdict judge(const Access& access, bool isBlockNonSecure) const = 0;
  virtual void reportViolation(const Access& access) = 0;
  virtual bool respondWithError(const Access& access) const = 0;

 private:
  uint32_t decide(const Access& access);
  bool isBlockNonSecure(uint64_t offset) const;
  bool isUniform(uint64_t pageOffset) const;
  tq::Tx_Result read(uint64_t address, tq::DataTransferRecord& record, tq::Downstream& downstream) override;
  tq::Tx_Result write(uint64_t address, tq::DataTransferRecord& record, tq::Downstream& downstream) override;
  template <bool isRead>
  tq::Tx_Result accessInPieces(uint64_t address, tq::DataTransferRecord& record, tq::Downstream& downstream);

  Layout layout_;
  std::vector<uint32_t> table_;
};
