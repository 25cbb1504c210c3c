#include <gtest/gtest.h>

#include "bus/bus_slave.h"
#include "bus/far_atomic.h"
#include "bus/interconnect/exclusive_monitor.h"
#include "bus/masters/transaction_generator.h"
#include "bus/storage_alignment.h"
#include "bus/test_event_log.h"
#include "time/manual_scheduler.h"

namespace tq {
namespace {

using far_atomic::far_atomic_op_t;
using test::EventLog;

/// A master and a slave with memory in its first page and a device in the second.
struct SpecialAccess : testing::Test {
  SpecialAccess() {
    master->lookupPort("tqbus_m")->connectTo(*slave->lookupPort("tqbus_s"));
    masterControl.connectTo(*master->lookupPort("control"));
    control.connectTo(*slave->lookupPort("control"));
    slave->lookupPort("device")->connectTo(device);
    device.read.addBinding([this](ReadTransaction transaction) {
      ++deviceCalls;
      return transaction.setReturnData32(7);
    });
    control.setAccess(0, 0x1000, accessType::ReadWrite, accessMode::Memory);
    bus.reset(masterControl.createTransactionGenerator());
    any.reset(masterControl.createRandomContextTransactionGenerator());
  }
  void configure(slave_config_t config) { control.configure(&config); }
  uint32_t read(uint64_t address) {
    uint32_t value = 0xBAD;
    EXPECT_TRUE(bus->read32(address, value)) << std::hex << address;
    return value;
  }
  Tx_Result readWith(Operation operation, uint64_t address, uint32_t& value) {
    AccessExtras extras{.operation = operation};
    DataTransferRecord record{.data = reinterpret_cast<uint8_t*>(&value), .widthCode = 2, .extras = &extras};
    return any->read({}, address, record);
  }

  kt::ManualSimulation simulation;
  std::unique_ptr<kt::WroughtComponent> master = BusMaster::type().instantiate("master"),
                                        slave = BusSlave::type().instantiate("slave", &simulation);
  TransactionMasterControl masterControl;
  BusSlaveControl control;
  Device device;
  int deviceCalls = 0;
  std::unique_ptr<TransactionGenerator> bus;
  std::unique_ptr<RandomContextTransactionGenerator> any;
};

TEST_F(SpecialAccess, MemoryPerformsAtomicOperationsWhenItIsToldTo) {
  EventLog log(*slave, "ATOMIC_SLAVE_ACCESS");
  bus->write32(0x10, 5);
  auto add = far_atomic::Operation::of<uint32_t>(far_atomic_op_t::Add, 3);
  EXPECT_FALSE(any->atomic({.masterId = 9}, 0x10, add));
  EXPECT_EQ(read(0x10), 5u);
  EXPECT_TRUE(log.take().empty());

  configure({.atomicsServed = true});
  EXPECT_TRUE(any->atomic({.masterId = 9}, 0x10, add));
  EXPECT_EQ(add.response, Tx_Result::OK);
  EXPECT_EQ(add.priorValue<uint32_t>(), 5u);
  EXPECT_EQ(read(0x10), 8u);
  EXPECT_EQ(
      log.take(),
      std::vector<std::string>{
          "MASTER=9 PADDR=10 NS=0 OPERATION=0 ACCESS_RESULT=0 OPERAND_VALUE=[03000000] COMPARE_VALUE=[] LOAD_VALUE=[05000000] STORE_VALUE=[08000000]"});
  auto swap = far_atomic::Operation::of<uint64_t>(far_atomic_op_t::CompareAndSwap, 8, 0x11);
  EXPECT_TRUE(any->atomic({}, 0x10, swap));
  EXPECT_EQ(
      log.take(),
      std::vector<std::string>{
          "MASTER=ffffffff PADDR=10 NS=0 OPERATION=9 ACCESS_RESULT=0 OPERAND_VALUE=[1100000000000000] COMPARE_VALUE=[0800000000000000] LOAD_VALUE=[0800000000000000] STORE_VALUE=[1100000000000000]"});

  auto misaligned = far_atomic::Operation::of<uint32_t>(far_atomic_op_t::Add, 1);
  EXPECT_FALSE(any->atomic({}, 0x12, misaligned));
  EXPECT_FALSE(any->atomic({}, 0x1000, misaligned)) << "the device doesn't know them";
  control.setAccess(0, 0x1000, accessType::ReadWrite, accessMode::Abort);
  EXPECT_TRUE(any->atomic({}, 0x10, misaligned));
  EXPECT_EQ(misaligned.response, Tx_Result::SLVERR);
}

TEST_F(SpecialAccess, ReportsReadsOfUnwrittenMemory) {
  configure({.trackUnwrittenReads = true});
  EventLog log(*slave, "ArchMsg.Warning.uninitialized_data_read");
  uint16_t half;
  bus->write8(0x1003 - 0x1000, 1);
  EXPECT_TRUE(bus->readBurst(3, &half, 1, 1));
  EXPECT_EQ(log.take(), std::vector<std::string>{"PADDR=3 WIDTH=10 MASK=ff MASK2=0"});
  bus->write8(2, 1);
  EXPECT_TRUE(bus->readBurst(3, &half, 1, 1));
  EXPECT_TRUE(log.take().empty());
  uint8_t wide[16];
  EXPECT_TRUE(bus->readBurst(0x40, wide, 4, 1));
  EXPECT_EQ(log.take(),
            std::vector<std::string>{"PADDR=40 WIDTH=80 MASK=ffffffffffffffff MASK2=ffffffffffffffff"});
  DirectAccess direct;
  EXPECT_FALSE(bus->requestDirectAccess(true, 0x40, direct));
}

TEST_F(SpecialAccess, AnswersCacheMaintenanceWithoutDoingAnything) {
  bus->write32(0x10, 5);
  uint32_t value = 1;
  EXPECT_EQ(readWith(Operation::CleanShared, 0x10, value), Tx_Result::OK);
  EXPECT_EQ(readWith(Operation::CleanShared, 0x1000, value), Tx_Result::OK);
  EXPECT_EQ(value, 1u);
  EXPECT_EQ(deviceCalls, 0);
  configure({.kindMask = slave_config_t().kindMask | 1 << 6});
  EXPECT_EQ(readWith(Operation::CleanShared, 0x10, value), Tx_Result::OK);
  AccessExtras extras{.operation = Operation::CleanShared};
  DataTransferRecord nothing{.beats = 0, .extras = &extras};
  EXPECT_EQ(any->read({}, 0x10, nothing), Tx_Result::OK);
  EXPECT_EQ(deviceCalls, 1);
  EXPECT_EQ(value, 7u);
  EXPECT_EQ(readWith(Operation::ReadOnce, 0x10, value), Tx_Result::OK);
  EXPECT_EQ(value, 5u);
}

TEST_F(SpecialAccess, AsksTheDeviceWithoutDataWhenItIsToldTo) {
  DataTransferRecord nothing{.beats = 0};
  EXPECT_EQ(any->read({}, 0x1000, nothing), Tx_Result::WONT_PREFETCH);
  EXPECT_EQ(any->read({}, 0, nothing), Tx_Result::OK);
  EXPECT_EQ(deviceCalls, 0);
  configure({.zeroBeatAccessesServed = true});
  EXPECT_EQ(any->read({}, 0x1000, nothing), Tx_Result::OK);
  EXPECT_EQ(deviceCalls, 1);
}

TEST_F(SpecialAccess, BringsTagsToADeviceThatKnowsThem) {
  uint8_t tag = 7, seen = 0;
  device.write.addBinding([&](WriteTransaction transaction) {
    seen = *transaction.record->extras->metadata;
    return Tx_Result::OK;
  });
  const uint32_t value = 1;
  EXPECT_TRUE(bus->writeWithMetadata(0x1000, &value, 2, &tag));
  EXPECT_EQ(seen, 7);
  EXPECT_TRUE(bus->readWithMetadata(0x1000, nullptr, 2, &tag));
  EXPECT_FALSE(bus->writeWithMetadata(0x1000, nullptr, 2, nullptr));
  EXPECT_FALSE(bus->writeWithMetadata(0x1000, nullptr, 2, &tag)) << "the device serves no such operation";
  configure({.atomicsServed = true});
  EXPECT_TRUE(bus->writeWithMetadata(0x15, nullptr, 2, &tag)) << "for the granule of the address";
}

TEST_F(SpecialAccess, AddsUpTheLatencyOfMemory) {
  alignas(8) uint8_t memory[0x1000] = {42};
  EXPECT_EQ(read(0), 0u);
  control.provideReadWriteStorageEx(0, 0x1000, memory, 10e-9, 20e-9);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(read(0), 42u);
  EXPECT_EQ(bus->getLatency(), 80'000u) << "picoseconds";
  bus->setLatency(0);
  bus->write8(0, 1);
  EXPECT_EQ(bus->getLatency(), 20'000u);
  DirectAccess direct;
  EXPECT_TRUE(bus->requestDirectAccess(true, 0, direct));
  EXPECT_EQ(direct.host, memory);
  EXPECT_EQ(direct.readLatency, 10'000u);
  EXPECT_EQ(direct.writeLatency, 20'000u);
}

TEST_F(SpecialAccess, OffersHostMemoryOfAPartOfAPage) {
  DirectAccess direct;
  EXPECT_TRUE(bus->requestDirectAccess(true, 0x10, direct));
  EXPECT_TRUE(direct.mayRead && direct.mayWrite);
  control.setAccess(0x100, 0x180, accessType::Write, accessMode::Ignore);
  EXPECT_TRUE(bus->requestDirectAccess(true, 0x110, direct));
  EXPECT_EQ(direct.window, (Range{0x100, 0x17F}));
  EXPECT_TRUE(direct.mayRead && !direct.mayWrite);
  EXPECT_FALSE(bus->requestDirectAccess(false, 0x110, direct));

  AccessExtras extras{.asksForHostMemory = true};
  DataTransferRecord question{.beats = 0, .directRequested = true, .extras = &extras};
  for (const uint64_t address : {0, 0x1000}) any->read({}, address, question);
  EXPECT_FALSE(question.directReadPtr) << "the device has none, whatever the record held before";
}

TEST_F(SpecialAccess, OffersNoBlockIfItsPagesAreSeparate) {
  constexpr uint64_t block = 64 << 20;
  control.setAccess(0, block, accessType::ReadWrite, accessMode::Memory);
  bus->write32(0x10, 1);
  DirectAccess direct;
  EXPECT_FALSE(bus->requestDirectAccess(true, 0, direct, {.wantedBytes = block}));
}

TEST_F(SpecialAccess, TellsAReaderWhenSomebodyHasWritten) {
  struct Reader final : BusMasterObserver {
    void invalidateRange(Range) override {
      ++changes;
      isTooLate |= other.host != nullptr;
    }
    int changes = 0;
    bool isTooLate = false;
    DirectAccess other;  // another master's
  } reader;
  bus->write32(0x10, 1);  // makes the master remember a route
  DirectAccess direct;
  EXPECT_TRUE(bus->requestDirectAccess(true, 0x10, direct, {.readOnlyDirect = true}));
  EXPECT_FALSE(direct.mayWrite);
  bus->setBusMasterObserver(&reader);
  for (int i = 0; i < 3; ++i) read(0x10);
  bus->writeBurst(0x10, nullptr, 2, 0);  // only looks for the route
  EXPECT_EQ(reader.changes, 0);
  for (int i = 0; i < 3; ++i) bus->write32(0x10, 2);
  EXPECT_EQ(reader.changes, 1) << "once, until it asks again";
  EXPECT_EQ(direct.host[0x10], 2);

  EXPECT_TRUE(bus->requestDirectAccess(true, 0x10, direct, {.readOnlyDirect = true}));
  reader.changes = 0;
  EXPECT_TRUE(bus->requestDirectAccess(true, 0x20, reader.other));
  EXPECT_FALSE(reader.other.mayWrite) << "readers don't disturb each other";
  EXPECT_EQ(reader.changes, 0);
  EXPECT_TRUE(bus->requestDirectAccess(false, 0x20, reader.other));
  EXPECT_TRUE(reader.other.mayWrite);
  EXPECT_EQ(reader.changes, 1);
  EXPECT_FALSE(reader.isTooLate) << "the other one could have written by then";
}

/// A slave that implements only the `Ex` forms.
TEST(BusSlaveControl, ForwardsThePlainFormsToTheExtendedOnes) {
  BusSlaveControl owner, slave;
  double latency = 1;
  slave.provideReadStorageEx.addBinding(
      [&](uint64_t, uint64_t, const uint8_t*, double given) { latency = given; });
  owner.connectTo(slave);
  owner.provideReadStorage(0, 1, nullptr);
  EXPECT_EQ(latency, 0.0);
}

TEST(StorageAlignment, PrintsItsSettings) {
  const struct {
    const char* text;
    int hostPage, oneKiB, unaligned;
  } cases[] = {{"", 100, 0, 0},
               {"percent_aligned_1KiB=30", 70, 30, 0},
               {"percent_aligned_host_page=20,percent_aligned_1KiB=0x1E", 20, 30, 50},
               {"percent_aligned_host_page=50,percent_aligned_1KiB=60", 50, 60, -10}};
  for (const auto& c : cases) {
    std::ostringstream out, errors;
    StorageAlignment::parse(c.text, out, errors);
    EXPECT_EQ(out.str(), kt::formatText("QUARNEL_BUS_SLAVE_UNALIGNED:-\n"
                                        "    percent_aligned_host_page  = %d\n"
                                        "    percent_aligned_1KiB       = %d\n"
                                        "    percent_unaligned_1KiB     = %d\n",
                                        c.hostPage, c.oneKiB, c.unaligned));
    EXPECT_EQ(errors.str().find("more than 100!") != std::string::npos, c.unaligned < 0);
  }
  EXPECT_DEATH(StorageAlignment::parse("percent=1", std::cout, std::cerr),
               "Failed to parse environment variable QUARNEL_BUS_SLAVE_UNALIGNED:-\n    percent=1");
}

}  // namespace
}  // namespace tq
