#include "bus/metadata.h"

#include <gtest/gtest.h>

#include "bus/test_event_log.h"

namespace tq::MetaData {
namespace {

TEST(Metadata, TouchesTheGranulesOfItsBytes) {
  EXPECT_EQ(granuleCount(0x1008, 16), 2u);
  EXPECT_EQ(granuleCount(0x1008, 8), 1u);
  EXPECT_EQ(granuleCount(0x1008, 0), 0u);
  for (const Block& empty : {Block(0, 0x1000, 1), Block(0x20, ~uint64_t{0xF}, 1)}) {
    EXPECT_EQ(empty.range, (Range{1, 0}));
    EXPECT_TRUE(empty.bytes.empty());
  }
}

TEST(Metadata, IsReadAndWrittenByItsParts) {
  const kt::ComponentType type{.name = "Endpoint", .make = kt::make<kt::WroughtComponent>};
  const auto component = type.instantiate("endpoint");
  Trace trace;
  component->trace.registerEventSource(trace.read);
  component->trace.registerEventSource(trace.write);
  test::EventLog reads(*component, "READ_METADATA"), writes(*component, "WRITE_METADATA");

  Block block(0x40, 0x1000, 0xE3);
  Store store{0x1000, block.bytes.data(), &trace};
  // The second part of a transaction that began at 0x1008: its tags are the second and the third of the list.
  const Piece piece{.address = 0x1010, .offset = 8, .bytes = 0x20};
  const uint8_t given[] = {0, 0x05, 0x16};
  using Bytes = std::vector<uint8_t>;
  const std::pair<Write, Bytes> written[] = {{Write::Tags, {0xE3, 0xE5, 0xE6, 0xE3}},
                                             {Write::TagsAndFlag, {0xE3, 0xF5, 0xF6, 0xE3}},
                                             {Write::FlaggedTags, {0xE3, 0xF5, 0xF6, 0xE3}},
                                             {Write::Bytes, {0xE3, 0x05, 0x16, 0xE3}}};
  for (const auto& [what, expected] : written) {
    block.bytes.assign(4, 0xE3);
    store.write(what, piece, given);
    EXPECT_EQ(block.bytes, expected);
  }
  EXPECT_EQ(writes.take().back(),
            "ADDRESS=1010 WRITE_OFFSET_IN_ADDRESS=8 ACCESS_SIZE_IN_BYTES=20 METADATA=[0516]");
  const uint8_t unflagged[] = {0, 1, 1};
  store.write(Write::FlaggedTags, piece, unflagged);
  EXPECT_TRUE(writes.take().empty());

  const std::pair<Read, Bytes> read[] = {{Read::Tags, {9, 0x05, 0x06}},
                                         {Read::Bytes, {9, 0x05, 0x16}},
                                         {Read::BytesWithoutFlag, {9, 0x05, 0x06}}};
  for (const auto& [what, expected] : read) {
    Bytes tags(3, 9);
    store.read(what, piece, tags.data());
    EXPECT_EQ(tags, expected);
  }
  EXPECT_EQ(reads.take().size(), 3u);
}

TEST(Metadata, IsCheckedUntilTheFirstDifference) {
  Block block(0x30, 0x1000, 0xE3);
  const uint8_t wrong[] = {3, 4, 4}, right[] = {3, 3, 3};
  uint8_t results[0x30] = {};
  Checker checker{wrong, results};
  const Piece all{.address = 0x1004, .offset = 0, .bytes = 0x20};
  EXPECT_EQ(checker.check(View{.flags = 2}, all), Action::DoDownstreamBusAccess);
  EXPECT_EQ(checker.result, CheckResult::Unused);
  EXPECT_EQ(checker.check(block, all), Action::AbortDataAccess);
  EXPECT_EQ(std::ranges::find(results, 2) - results, 0xC);
  EXPECT_EQ(std::ranges::count(results, 0), 0x2F);
  checker.expected = right;
  EXPECT_EQ(checker.check(block, all), Action::DoDataAccess);
  EXPECT_EQ(checker.result, CheckResult::Failure);
}

TEST(Metadata, IsSeenThroughWindows) {
  Block block(0x100, 0x1000, 0);
  const View view = block;
  const View behind = view.through({0x1020, 0x102F}, 0x20);
  EXPECT_EQ(behind.range, (Range{0x20, 0x2F}));
  EXPECT_EQ(behind.bytes, view.bytes + 2);
  EXPECT_FALSE(view.through({0x2000, 0x2FFF}, 0).isValid());
  EXPECT_EQ(view.at({0x1018, 0x101F}).bytes, view.bytes + 1);
}

TEST(Metadata, AnswersItsOwnAccesses) {
  std::array<uint8_t, 64> kept{5};
  Access read{.kind = 1}, write{.kind = 2, .block = {6}}, wrong{.kind = 3, .block = {7}};
  EXPECT_EQ(read.answer(kept), 1u);
  EXPECT_EQ(read.block[0], 5);
  EXPECT_EQ(write.answer(kept), 1u);
  EXPECT_EQ(wrong.answer(kept), 2u);
  EXPECT_EQ(kept[0], 6);
}

TEST(Metadata, HasATextForm) {
  const uint8_t data[] = {0xAB, 1}, metadata[] = {0x13, 0x04};
  EXPECT_EQ(toText({0x100F, 0x1010}, data, metadata),
            "begin address: 0x000000000000100f\n(data:0x ab 01,\nmetadata:0x 3-D 4-C)");
  EXPECT_EQ(toText({0, 1}, nullptr, nullptr), "begin address: 0x0000000000000000\n(data:0xnull)");
}

}  // namespace
}  // namespace tq::MetaData
