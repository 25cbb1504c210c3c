#include "bus/far_atomic.h"

#include <algorithm>
#include <bit>

#include "foundations/text.h"

namespace far_atomic {

namespace {

using Op = far_atomic_op_t;

const char* nameOf(Op op) {
  static constexpr const char* names[] = {
      "atomic_add",        "atomic_bit_clear",       "atomic_exclusive_or", "atomic_bit_set",
      "atomic_signed_max", "atomic_signed_min",      "atomic_unsigned_max", "atomic_unsigned_min",
      "atomic_swap",       "atomic_compare_and_swap"};
  if (op == Op::Metadata) return "atomic_metadata_op";
  return kt::nameIn(names, op, "<unknown>");
}

const char* nameOf(tq::Tx_Result response) {
  switch (response) {
    case tq::Tx_Result::None:
      return "";
    case tq::Tx_Result::OK:
      return "-OK";
    case tq::Tx_Result::SLVERR:
      return "-SLVERR";
    case tq::Tx_Result::WONT_PREFETCH:
      return "-WONT_PREFETCH";
    case tq::Tx_Result::DECERR:
      return "-DECERR";
    case tq::Tx_Result::EXABORT:
      return "-EXABORT";
    case tq::Tx_Result::RESET_OCCURRED:
      return "-RESET_OCCURRED";
  }
  return "-UNKNOWN-RESPONSE";
}

/// Whether the result depends on the byte order, as it does for sums and comparisons.
bool isArithmetic(Op op) { return op == Op::Add || (op >= Op::SignedMax && op <= Op::UnsignedMin); }

std::string hex(std::span<const uint8_t> bytes) {
  std::string text;
  for (const uint8_t byte : bytes) text += kt::formatText("%02x", byte);
  return text;
}

template <class T>
T inOtherOrder(T value) {
  auto bytes = std::bit_cast<std::array<uint8_t, sizeof(T)>>(value);
  std::ranges::reverse(bytes);
  return std::bit_cast<T>(bytes);
}

template <class T>
T newValue(Op op, T memory, T operand) {
  using Signed = std::make_signed_t<T>;
  switch (op) {
    case Op::Add:
      return memory + operand;
    case Op::BitClear:
      return memory & ~operand;
    case Op::ExclusiveOr:
      return memory ^ operand;
    case Op::BitSet:
      return memory | operand;
    case Op::SignedMax:
      return std::max<Signed>(memory, operand);
    case Op::SignedMin:
      return std::min<Signed>(memory, operand);
    case Op::UnsignedMax:
      return std::max(memory, operand);
    case Op::UnsignedMin:
      return std::min(memory, operand);
    default:
      return operand;  // Swap
  }
}

template <class T>
void change(Op op, uint8_t* at, const uint8_t* operandAt, bool bigEndian) {
  T memory, operand;
  std::memcpy(&memory, at, sizeof memory);
  std::memcpy(&operand, operandAt, sizeof operand);
  const T changed = bigEndian ? inOtherOrder(newValue(op, inOtherOrder(memory), inOtherOrder(operand)))
                              : newValue(op, memory, operand);
  std::memcpy(at, &changed, sizeof changed);
}

}  // namespace

Operation::Operation(Op op, uint8_t byteSize, std::span<const uint8_t> operands, bool returnsPriorValue,
                     bool bigEndian)
    : op(op),
      byteSize(byteSize),
      returnsPriorValue(returnsPriorValue || (op >= Op::Swap && op < Op::Metadata)),
      bigEndian(bigEndian && isArithmetic(op)) {
  std::copy_n(operands.begin(), std::min(operands.size(), this->operands.size()), this->operands.begin());
}

bool Operation::isWellFormed() const {
  if (op == Op::Metadata) return byteSize <= 16;
  return op <= Op::CompareAndSwap && std::has_single_bit(byteSize) &&
         byteSize <= (op == Op::CompareAndSwap ? 16 : 8);
}

void Operation::answer(const uint8_t* memory) {
  if (returnsPriorValue) std::memcpy(result.data(), memory, byteSize);
  hasResultData = returnsPriorValue;
  response = tq::Tx_Result::OK;
  serviced = true;
}

void Operation::serve(uint8_t* memory) {
  if (!isWellFormed()) return fail(tq::Tx_Result::SLVERR);
  answer(memory);
  if (op == Op::Metadata) return;
  if (op == Op::CompareAndSwap) {
    if (std::memcmp(memory, operands.data(), byteSize) == 0) {
      std::memcpy(memory, operands.data() + byteSize, byteSize);
    }
    return;
  }
  switch (byteSize) {
    case 1:
      return change<uint8_t>(op, memory, operands.data(), bigEndian);
    case 2:
      return change<uint16_t>(op, memory, operands.data(), bigEndian);
    case 4:
      return change<uint32_t>(op, memory, operands.data(), bigEndian);
    case 8:
      return change<uint64_t>(op, memory, operands.data(), bigEndian);
  }
}

void Operation::fail(tq::Tx_Result why) {
  response = why;
  serviced = true;
}

std::string Operation::toText() const {
  std::string text = nameOf(op);
  if (isArithmetic(op)) text += bigEndian ? "-be" : "-le";
  if (!isWellFormed()) return text + "-NOT-WELL-FORMED-byte_size:" + std::to_string(byteSize);
  const std::span<const uint8_t> bytes = operands;
  if (op == Op::CompareAndSwap) {
    text += "-[cmp:" + hex(bytes.first(byteSize)) + " repl:" + hex(bytes.subspan(byteSize, byteSize)) + "]";
  } else if (op != Op::Metadata) {
    text += "-" + hex(bytes.first(byteSize));
  }
  if (hasResultData) {
    text += "-" + hex(std::span<const uint8_t>(result).first(byteSize));
  } else if (returnsPriorValue && (op < Op::Swap || op >= Op::Metadata)) {
    text += "-returns-prior-value";
  }
  if (!serviced) return text + "-service-not-found";
  return text + nameOf(response);
}

}  // namespace far_atomic
