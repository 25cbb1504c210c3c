#include "bus/bus_slave.h"

#include <gtest/gtest.h>

#include "bus/masters/transaction_generator.h"

namespace tq {
namespace {

struct BusSlaveTest : testing::Test {
  explicit BusSlaveTest(uint64_t size = 0x1800) {
    master = BusMaster::type().instantiate("master");
    slave = BusSlave::type().instantiate("slave", nullptr, {{"size", std::to_string(size)}});
    master->lookupPort("tqbus_m")->connectTo(*slave->lookupPort("tqbus_s"));
    masterControl.connectTo(*master->lookupPort("control"));
    control.connectTo(*slave->lookupPort("control"));
    slave->lookupPort("device")->connectTo(device);
    control.setAccess(0, size, accessType::ReadWrite, accessMode::Memory);
    bus.reset(masterControl.createTransactionGenerator());
  }
  uint32_t read(uint64_t address) {
    uint32_t value = 0xBAD;
    EXPECT_TRUE(bus->read32(address, value)) << std::hex << address;
    return value;
  }

  std::unique_ptr<kt::WroughtComponent> master, slave;
  TransactionMasterControl masterControl;
  BusSlaveControl control;
  Device device;
  std::unique_ptr<TransactionGenerator> bus;
};

TEST_F(BusSlaveTest, WrapsAtItsSizeEvenWithinAPage) {
  bus->write32(0x17FC, 0x11111111);
  bus->write32(0x1800, 0x22222222);
  EXPECT_EQ(read(0), 0x22222222u);
  EXPECT_EQ(read(0x17FE & ~3), 0x11111111u);
  uint64_t across;
  EXPECT_TRUE(bus->readBurst(0x17FC, &across, 3, 1));
  EXPECT_EQ(across, 0x2222222211111111u);
  // A change also reaches masters that know the memory by its other address.
  EXPECT_EQ(read(0x3000), 0x22222222u);
  control.setAccess(0, 0x1000, accessType::Read, accessMode::Ignore);
  EXPECT_EQ(read(0x3000), 0u);
}

TEST_F(BusSlaveTest, ShowsTheFillPatternUntilMemoryIsWritten) {
  EXPECT_EQ(read(0x100), 0u);
  control.setFillPattern(0xAAAAAAAA, 0xBBBBBBBB);
  EXPECT_EQ(read(0x100), 0xAAAAAAAAu);
  EXPECT_EQ(read(0x104), 0xBBBBBBBBu);
  bus->write32(0x100, 1);
  control.setFillPattern(3, 4);
  EXPECT_EQ(read(0x100), 1u);
  EXPECT_EQ(read(0x104), 0xBBBBBBBBu);
  EXPECT_EQ(read(0x1000), 3u);
}

TEST_F(BusSlaveTest, ServesTheOwnersMemoryWhereItIsGiven) {
  uint32_t rom[0x400] = {7, 8};
  EXPECT_EQ(read(0), 0u);
  control.provideReadStorage(0, sizeof rom, reinterpret_cast<uint8_t*>(rom));
  EXPECT_EQ(read(4), 8u);
  EXPECT_TRUE(bus->write32(4, 99));
  EXPECT_EQ(read(4), 8u) << "nobody sees what is written to a ROM";
  rom[1] = 9;
  EXPECT_EQ(read(4), 9u);
  uint32_t written[0x400] = {};
  control.provideWriteStorage(0, sizeof written, reinterpret_cast<uint8_t*>(written));
  EXPECT_TRUE(bus->write32(4, 77));
  EXPECT_EQ(written[1], 77u);
  EXPECT_EQ(read(4), 9u) << "reads still come from the ROM";
  control.provideReadStorage(0, sizeof rom, nullptr);
  EXPECT_EQ(read(4), 0u);
}

TEST_F(BusSlaveTest, LetsTheOwnerWalkTheMemoryInUse) {
  uint64_t limit = 0;
  control.getWriteStorage(0x1004, &limit)[0] = 5;
  EXPECT_EQ(limit, 0x1800u);
  EXPECT_EQ(read(0x1004), 5u);
  read(0);
  const uint32_t regions = control.getRegionIterHandle();
  TQBusSlaveRegionInfo region;
  ASSERT_TRUE(control.getNextRegionInfo(regions, &region));
  EXPECT_EQ(region.first, 0u);
  ASSERT_TRUE(control.getNextRegionInfo(regions, &region));
  EXPECT_EQ(region.first, 0x1000u);
  EXPECT_FALSE(control.getNextRegionInfo(regions, &region));
}

/// The device offers host memory of its own, and later takes it back.
TEST_F(BusSlaveTest, PassesOnADevicesOwnMemory) {
  std::vector<uint8_t> memory(kPageSize, 1);
  int calls = 0;
  device.read.addBinding([&](ReadTransaction transaction) {
    ++calls;
    transaction.record->directWindow = Range::page(0);
    transaction.record->directReadPtr = memory.data();
    return transaction.setReturnData32(0x01010101);
  });
  control.setAccess(0, 0x1000, accessType::ReadWrite, accessMode::Device);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(read(0x10), 0x01010101u);
  EXPECT_EQ(calls, 1);
  device.revokePrefetch(Range{0, 3});
  read(0x10);
  EXPECT_EQ(calls, 2);
}

TEST_F(BusSlaveTest, StopsCallingADeviceThatNoLongerServes) {
  device.read.addBinding([](ReadTransaction transaction) { return transaction.setReturnData32(1); });
  control.setAccess(0, 0x1000, accessType::Read, accessMode::Device);
  EXPECT_EQ(read(0x10), 1u);
  control.setAccess(0, 0x800, accessType::Read, accessMode::Memory);
  EXPECT_EQ(read(0x10), 0u);
  EXPECT_EQ(read(0x810), 1u);
}

struct WholeAddressSpace : BusSlaveTest {
  WholeAddressSpace() : BusSlaveTest(0) {}
};

TEST_F(WholeAddressSpace, EndsAtItsTop) {
  const uint64_t last = ~uint64_t{0} - 3;
  control.setAccess(0, ~uint64_t{0}, accessType::ReadWrite, accessMode::Memory);
  EXPECT_TRUE(bus->write32(last, 5));
  EXPECT_EQ(read(last), 5u);
  uint64_t beyond;
  EXPECT_FALSE(bus->read64(last, beyond));
}

TEST_F(BusSlaveTest, RefusesExclusiveAccessesThatNobodyMonitors) {
  bus->setExclusive(true);
  uint32_t value;
  EXPECT_FALSE(bus->read32(0, value));
  EXPECT_EQ(bus->lastResult(), Tx_Result::EXABORT);
}

}  // namespace
}  // namespace tq
