// Far atomic operations: one request that reads, changes and writes memory at its target.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "bus/transaction.h"

namespace far_atomic {

enum class far_atomic_op_t : uint8_t {
  Add = 0,
  BitClear = 1,
  ExclusiveOr = 2,
  BitSet = 3,
  SignedMax = 4,
  SignedMin = 5,
  UnsignedMax = 6,
  UnsignedMin = 7,
  Swap = 8,
  CompareAndSwap = 9,
  Metadata = 16,  // for targets that keep tags; doesn't change memory
};

/// An operation and its outcome. The target that performs it sets `serviced`.
struct Operation {
  Operation(far_atomic_op_t op, uint8_t byteSize, std::span<const uint8_t> operands,
            bool returnsPriorValue = false, bool bigEndian = false);
  /// Operands are in the host's byte order: one value or, for compare-and-swap, the expected and the new one.
  template <class T, class... More>
  static Operation of(far_atomic_op_t op, T operand, More... more) {
    const T values[] = {operand, static_cast<T>(more)...};
    return {op, sizeof(T), {reinterpret_cast<const uint8_t*>(values), sizeof values}, true};
  }

  /// Whether the operation exists for this size.
  bool isWellFormed() const;
  /// Performs the operation on this memory and stores the outcome.
  void serve(uint8_t* memory);
  /// Stores the outcome, but doesn't change the memory.
  void answer(const uint8_t* memory);
  void fail(tq::Tx_Result why);

  template <class T>
  T priorValue() const {
    T value;
    std::memcpy(&value, result.data(), sizeof value);
    return value;
  }
  /// The operation as traces and messages show it.
  std::string toText() const;

  std::array<uint8_t, 32> operands{};
  std::array<uint8_t, 16> result{};  // the prior value, if requested
  tq::Tx_Result response = tq::Tx_Result::None;
  far_atomic_op_t op;
  uint8_t byteSize;
  bool returnsPriorValue;
  bool hasResultData = false;
  bool bigEndian;
  bool serviced = false;
};

/// How an access has ended, for traces: an atomic operation contains its own result.
inline tq::Tx_Result resultOf(const tq::DataTransferRecord& record, tq::Tx_Result result) {
  const Operation* const atomic = record.atomic();
  return atomic && atomic->serviced ? atomic->response : result;
}

}  // namespace far_atomic
