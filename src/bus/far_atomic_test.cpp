#include "bus/far_atomic.h"

#include <gtest/gtest.h>

namespace far_atomic {
namespace {

using Op = far_atomic_op_t;

TEST(FarAtomic, ChangesMemoryAsItsCodeSays) {
  const struct {
    Op op;
    uint16_t memory, operand, expected;
    bool bigEndian = false;
  } cases[] = {{Op::Add, 0x00FF, 0x0001, 0x0100},         {Op::Add, 0xFF00, 0x0100, 0x0001, true},
               {Op::BitClear, 0xFF0F, 0x0F0F, 0xF000},    {Op::ExclusiveOr, 0xFF00, 0x0FF0, 0xF0F0},
               {Op::BitSet, 0xF000, 0x000F, 0xF00F},      {Op::SignedMax, 0xFFFF, 0x0001, 0x0001},
               {Op::SignedMin, 0xFFFF, 0x0001, 0xFFFF},   {Op::UnsignedMax, 0xFFFF, 0x0001, 0xFFFF},
               {Op::UnsignedMin, 0x0100, 0x0001, 0x0001}, {Op::UnsignedMin, 0x0100, 0x0001, 0x0100, true},
               {Op::Swap, 0x1234, 0x5678, 0x5678}};
  for (const auto& c : cases) {
    uint16_t memory = c.memory;
    Operation operation(c.op, 2, {reinterpret_cast<const uint8_t*>(&c.operand), 2}, true, c.bigEndian);
    operation.serve(reinterpret_cast<uint8_t*>(&memory));
    EXPECT_EQ(memory, c.expected) << operation.toText();
    EXPECT_EQ(operation.priorValue<uint16_t>(), c.memory);
  }
}

TEST(FarAtomic, ComparesAndSwapsUpToSixteenBytes) {
  for (const uint8_t size : {1, 2, 4, 8, 16}) {
    uint8_t operands[32], memory[16] = {};
    for (uint8_t i = 0; i < 32; ++i) operands[i] = i < size ? 0 : i;
    Operation swaps(Op::CompareAndSwap, size, operands), fails = swaps;
    swaps.serve(memory);
    EXPECT_EQ(std::memcmp(memory, operands + size, size), 0);
    fails.serve(memory);
    EXPECT_EQ(std::memcmp(fails.result.data(), memory, size), 0) << "the prior value tells that it failed";
  }
}

TEST(FarAtomic, DescribesItsOutcome) {
  uint32_t memory = 0x10;
  auto add = Operation::of<uint32_t>(Op::Add, 2);
  EXPECT_EQ(add.toText(), "atomic_add-le-02000000-returns-prior-value-service-not-found");
  add.serve(reinterpret_cast<uint8_t*>(&memory));
  EXPECT_EQ(add.toText(), "atomic_add-le-02000000-10000000-OK");
  auto swap = Operation::of<uint16_t>(Op::CompareAndSwap, 1, 2);
  swap.fail(tq::Tx_Result::SLVERR);
  EXPECT_EQ(swap.toText(), "atomic_compare_and_swap-[cmp:0100 repl:0200]-SLVERR");
  EXPECT_EQ(Operation(Op::Add, 16, {}).toText(), "atomic_add-le-NOT-WELL-FORMED-byte_size:16");
}

}  // namespace
}  // namespace far_atomic
