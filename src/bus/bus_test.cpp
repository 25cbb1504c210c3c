#include <gtest/gtest.h>

#include "bus/test_board.h"

namespace tq {
namespace {

using test::TestBoard;

struct BusTest : testing::Test {
  std::unique_ptr<TestBoard> board = TestBoard::create();
  std::unique_ptr<TransactionGenerator> bus = board->createGenerator();

  uint32_t read(uint64_t address) {
    uint32_t value = 0xBAD;
    EXPECT_TRUE(bus->read32(address, value)) << std::hex << address;
    return value;
  }
};

TEST_F(BusTest, ReachesMemoryAndDevice) {
  EXPECT_TRUE(bus->write32(TestBoard::kMemory + 0x1234, 0xCAFEF00D));
  EXPECT_EQ(read(TestBoard::kMemory + 0x1234), 0xCAFEF00D);
  EXPECT_EQ(read(TestBoard::kMemory + 0x1230), 0u);

  EXPECT_TRUE(bus->write32(TestBoard::kDevice, 77));
  EXPECT_EQ(board->device().value, 77u);
  EXPECT_EQ(read(TestBoard::kDevice + 0xFE0), 0x12345678u);
  uint8_t byte;
  EXPECT_TRUE(bus->read8(TestBoard::kDevice + 0xFE1, byte));
  EXPECT_EQ(byte, 0x56);
  EXPECT_FALSE(bus->write8(TestBoard::kDevice, 1)) << "the device takes whole words only";

  uint32_t value;
  EXPECT_FALSE(bus->read32(0x10000000, value)) << "nobody lives there";
  EXPECT_EQ(bus->lastResult(), Tx_Result::SLVERR);
}

}  // namespace
}  // namespace tq
