#include "bus/masters/streaming_generator.h"

#include <gtest/gtest.h>

#include "bus/test_board.h"

namespace tq {
namespace {

using test::TestBoard;
constexpr uint64_t kMemory = TestBoard::kMemory;

/// A stream, and another master that writes to the same memory.
struct StreamTest : testing::Test {
  /// The length of the next piece; its first byte is in `first`.
  uint64_t next(uint64_t wanted) {
    const uint8_t* data;
    const bool isThere = stream->readChunk(data, wanted);
    EXPECT_EQ(isThere, data != nullptr);
    if (isThere) first = *data;
    return wanted;
  }

  std::unique_ptr<TestBoard> board = TestBoard::create();
  std::unique_ptr<TransactionGenerator> writer = board->createGenerator();
  std::unique_ptr<StreamingTransactionGenerator> stream{
      board->masterControl.createStreamingTransactionGenerator()};
  uint8_t first = 0;
};

TEST_F(StreamTest, ComesInPiecesThatEndWithTheirPage) {
  EXPECT_EQ(next(16), 0u);
  stream->setStreamRange(kMemory + 0xF00, 0x1200);
  EXPECT_EQ(next(16), 0u) << "seek() has not been called yet";
  writer->write8(kMemory + 0x1000, 7);
  stream->seek(kMemory + 0xF00);
  const int questions = board->gate().questions;
  for (const uint64_t length : {0x80, 0x80, 0x1000, 0x100, 0})
    EXPECT_EQ(next(length > 0x80 ? 0x2000 : 0x80), length);
  EXPECT_EQ(board->gate().questions, questions + 3) << "one for each page";
  stream->seek(kMemory + 0x1000);
  EXPECT_EQ(next(1), 1u);
  EXPECT_EQ(first, 7);
  writer->write8(kMemory + 0x1001, 8);
  EXPECT_EQ(next(1), 1u);
  EXPECT_EQ(first, 8);
  for (const uint64_t outside : {kMemory, kMemory + 0x2100}) {
    stream->seek(outside);
    EXPECT_EQ(next(1), 0u);
  }
}

TEST_F(StreamTest, DeliversNewDataAfterAChangeOfTheBus) {
  stream->setStreamRange(kMemory, 0x1000);
  stream->seek(kMemory);
  EXPECT_EQ(next(1), 1u);
  EXPECT_EQ(first, 0);
  std::vector<uint8_t> other(0x1000, 9);
  board->ram.provideReadStorage(0, 0x1000, other.data());
  EXPECT_EQ(next(1), 1u);
  EXPECT_EQ(first, 9);
  board->ram.setAccess(0, 0x1000, accessType::ReadWrite, accessMode::Abort);
  EXPECT_EQ(next(1), 0u);
}

TEST_F(StreamTest, ReadsDevicesAsTheirUserAsks) {
  board->device().value = 0x44332211;
  stream->setStreamRange(TestBoard::kDevice, 0x1000);
  for (const uint8_t expected : {0x11, 0x55}) {
    stream->seek(TestBoard::kDevice);
    EXPECT_EQ(next(4), 4u);
    EXPECT_EQ(first, expected);
    board->device().value = 0x55;
  }
}

/// Runs in a process of its own, since the environment is read only once.
TEST_F(StreamTest, LooksAgainWhenTheWriteSnooperTellsOfAWrite) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  setenv("QUARNEL_WRITE_SNOOPER", "1", 1);
  EXPECT_EXIT(
      {
        stream->setStreamRange(kMemory, 0x1000);
        stream->seek(kMemory);
        std::vector<uint8_t> seen;
        for (uint8_t value = 1; value < 4; ++value) {
          writer->write8(kMemory + value, value);
          next(1);
          seen.push_back(first);
        }
        std::exit(seen == std::vector<uint8_t>{0, 1, 2} ? 0 : 1);
      },
      testing::ExitedWithCode(0), "deprecated");
  unsetenv("QUARNEL_WRITE_SNOOPER");
}

}  // namespace
}  // namespace tq
