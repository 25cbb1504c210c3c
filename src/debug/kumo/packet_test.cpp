#include "debug/kumo/packet.h"

#include <gtest/gtest.h>

namespace kumo {
namespace {

using namespace eslapi;

template <class Record>
size_t sizeAt(uint32_t version, const Record& record = {}) {
  return PacketWriter(version).put(record).all().size();
}

TEST(KUMOPacket, LaysRecordsOutAsEachVersionHasThem) {
  const KUMOTargetFeatures_t features{.targetName = "K", .targetVersion = "1"};
  const KUMORegDesc_t plain{.name = "R0"};
  KUMORegDesc_t compound = plain;
  compound.details.type = KUMO_REGTYPE_Compound;
  const struct {
    const char* what;
    size_t size, expected;
  } cases[] = {
      {"a breakpoint of 2.0", sizeAt<KUMOBptRequest_t>(0x20000), 272},
      {"a breakpoint of 3.0", sizeAt<KUMOBptRequest_t>(0x30000), 288},
      {"a breakpoint of 7.0", sizeAt<KUMOBptRequest_t>(0x70000), 1094},
      {"features of 2.0, with their filler", sizeAt(0x20000, features), 70},
      {"features of 5.0, without it", sizeAt(0x50000, features), 38},
      {"a memory space of 3.0 and its narrow flag", sizeAt<KUMOMemSpaceDesc_t>(0x30000), 39},
      {"a memory space of 3.1", sizeAt<KUMOMemSpaceDesc_t>(0x30001), 42},
      {"a parameter, before there were any", sizeAt<KUMOParameterInfo_t>(0x50000), 0},
      {"the parts of a compound register", sizeAt(0x20000, compound) - sizeAt(0x20000, plain), 4},
  };
  for (const auto& [what, size, expected] : cases) EXPECT_EQ(size, expected) << what;
}

TEST(KUMOPacket, CutsNamesToTheBoundOfTheVersion) {
  const KUMOResetLevel_t level{.number = 1, .name = std::string(100, 'x')};
  EXPECT_EQ(sizeAt(0x60000, level), 4u + 64);
  EXPECT_EQ(sizeAt(0x70000, level), 4u + 101);
  const KUMORegGroup_t group{.name = std::string(100, 'x')};
  EXPECT_EQ(PacketWriter(0x60000).put(group).all().substr(9), std::string(64, 'x') + '\0')
      << "without an end";
}

TEST(KUMOPacket, ReadsWhatItWrites) {
  KUMOBptRequest_t request{.address = {1, {2, 0x123456789A}}, .enabled = 7, .conditions = "a < b"};
  request.formalCondition.comparisonValue = 5;
  request.triggerType = 3;
  for (const uint32_t version : {0x60000u, 0x70001u}) {
    const std::string bytes = PacketWriter(version).put(request).countedText("end").all();
    PacketReader reader(bytes, version);
    EXPECT_EQ(reader.get<KUMOBptRequest_t>(), request);
    EXPECT_EQ(reader.countedText(), "end");
    EXPECT_THROW(reader.get(), BadPacket);
  }
  const std::string old = PacketWriter(0x20000).put(request).all();
  EXPECT_EQ(PacketReader(old, 0x20000).get<KUMOBptRequest_t>().address.location.addr, 0x3456789Au);
}

}  // namespace
}  // namespace kumo
