// What instructions compute from their operands. The fast path, where the compiler knows the operation, and
// the functions for rare instructions share this.
#pragma once

#include <algorithm>
#include <cstdint>

#include "instruction.h"

namespace pexim {

/// The result of a computation, or what an atomic instruction writes to memory.
[[gnu::always_inline]] constexpr uint32_t compute(Operation operation, uint32_t a, uint32_t b) {
  const auto signedA = static_cast<int32_t>(a), signedB = static_cast<int32_t>(b);
  const bool overflows = a == 0x80000000 && signedB == -1;
  switch (operation) {
    using enum Operation;
    case addi:
    case add:
    case amoadd_w:
      return a + b;
    case sub:
      return a - b;
    case slti:
    case slt:
      return signedA < signedB;
    case sltiu:
    case sltu:
      return a < b;
    case xori:
    case xor_:
    case amoxor_w:
      return a ^ b;
    case ori:
    case or_:
    case amoor_w:
      return a | b;
    case andi:
    case and_:
    case amoand_w:
      return a & b;
    case slli:
    case sll:
      return a << (b & 31);
    case srli:
    case srl:
      return a >> (b & 31);
    case srai:
    case sra:
      return signedA >> (b & 31);
    case mul:
      return a * b;
    case mulh:
      return (int64_t{signedA} * signedB) >> 32;
    case mulhsu:
      return (int64_t{signedA} * int64_t{b}) >> 32;
    case mulhu:
      return (uint64_t{a} * b) >> 32;
    case div:
      return b == 0 ? ~0u : overflows ? a : signedA / signedB;
    case divu:
      return b == 0 ? ~0u : a / b;
    case rem:
      return b == 0 ? a : overflows ? 0 : signedA % signedB;
    case remu:
      return b == 0 ? a : a % b;
    case amoswap_w:
      return b;
    case amomin_w:
      return std::min(signedA, signedB);
    case amomax_w:
      return std::max(signedA, signedB);
    case amominu_w:
      return std::min(a, b);
    case amomaxu_w:
      return std::max(a, b);
    default:
      return 0;
  }
}

/// Whether a branch is taken.
[[gnu::always_inline]] constexpr bool compare(Operation branch, uint32_t a, uint32_t b) {
  switch (branch) {
    using enum Operation;
    case beq:
      return a == b;
    case bne:
      return a != b;
    case blt:
      return static_cast<int32_t>(a) < static_cast<int32_t>(b);
    case bge:
      return static_cast<int32_t>(a) >= static_cast<int32_t>(b);
    case bltu:
      return a < b;
    default:
      return a >= b;
  }
}

/// The value that a load writes to its register.
[[gnu::always_inline]] constexpr uint32_t extend(Operation load, uint32_t data) {
  switch (load) {
    using enum Operation;
    case lb:
      return static_cast<int8_t>(data);
    case lbu:
      return static_cast<uint8_t>(data);
    case lh:
      return static_cast<int16_t>(data);
    case lhu:
      return static_cast<uint16_t>(data);
    default:
      return data;
  }
}

}  // namespace pexim
