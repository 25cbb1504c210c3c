#include "bus/interconnect/bus_bridge.h"

#include <gtest/gtest.h>

#include "bus/masters/transaction_generator.h"
#include "bus/test_event_log.h"
#include "foundations/test_folder.h"

namespace tq {
namespace {

/// A bridge in front of a device with 8 KiB of host memory.
struct BusBridge : testing::Test {
  void build(kt::Params params = {}) {
    bridge = TQBusBridge::type().instantiate("bridge", nullptr, std::move(params));
    master->lookupPort("tqbus_m")->connectTo(*bridge->lookupPort("tqbus_s"));
    masterControl.connectTo(*master->lookupPort("control"));
    control.connectTo(*bridge->lookupPort("control"));
    bridge->lookupPort("device")->connectTo(device);
    device.read.addBinding([this](ReadTransaction transaction) {
      ++calls;
      transaction.record->directWindow = {0, memory.size() - 1};
      transaction.record->directReadPtr = memory.data();
      transaction.record->directWritePtr = memory.data();
      return transaction.setReturnData32(memory[transaction.address]);
    });
    bus.reset(masterControl.createTransactionGenerator());
  }
  uint32_t read(uint64_t address) {
    uint32_t value = 0xBAD;
    EXPECT_TRUE(bus->read32(address, value)) << std::hex << address;
    return value;
  }

  std::unique_ptr<kt::WroughtComponent> master = BusMaster::type().instantiate("master"), bridge;
  TransactionMasterControl masterControl;
  BusBridgeControl control;
  Device device;
  std::vector<uint8_t> memory = std::vector<uint8_t>(2 * kPageSize, 7);
  int calls = 0;
  std::unique_ptr<TransactionGenerator> bus;
};

TEST_F(BusBridge, RemembersHostMemoryUntilTheDeviceTakesItBack) {
  build();
  test::EventLog log(*bridge, "BRIDGE_DMI");
  EXPECT_EQ(read(0x10), 7u);
  EXPECT_EQ(log.take().size(), 3u) << "down to the device, and two new ranges";
  EXPECT_EQ(read(0x1010), 0x07070707u) << "another page of the same range";
  EXPECT_TRUE(bus->write32(0x1020, 5));
  EXPECT_EQ(memory[0x1020], 5);
  EXPECT_EQ(calls, 1);

  bus->setExclusive(true);
  read(0x10);
  EXPECT_EQ(calls, 2) << "an exclusive access always reaches the device";
  bus->setExclusive(false);
  log.take();
  control.revokePrefetch(0x1800, 0x1803);
  EXPECT_EQ(log.take(), std::vector<std::string>{"Op=49 Access=49 ADDR=0 R_START=1800 R_END=1803 R_PTR=0"});
  read(0x1010);
  EXPECT_EQ(calls, 3);
}

TEST_F(BusBridge, TellsAReaderOfTheNextWriteToItsMemory) {
  struct Reader final : BusMasterObserver {
    void invalidateRange(Range changed) override { changes.push_back(changed); }
    std::vector<Range> changes;
  } reader;
  build({{"counters-file-name", "stdout"}});
  const std::unique_ptr<TransactionGenerator> writer(masterControl.createTransactionGenerator());
  read(0x1020);
  for (int i = 0; i < 2; ++i) writer->write32(0x1020, 1);  // the second one bypasses the bridge
  DirectAccess direct;
  ASSERT_TRUE(bus->requestDirectAccess(true, 0x1010, direct, {.readOnlyDirect = true}));
  bus->setBusMasterObserver(&reader);
  writer->write32(0x20, 1);
  EXPECT_TRUE(reader.changes.empty()) << "another page";
  for (uint32_t i = 2; i < 5; ++i) writer->write32(0x1020, i);
  EXPECT_EQ(reader.changes, std::vector{Range::page(0x1000)});
  EXPECT_EQ(direct.host[0x20], 4);

  testing::internal::CaptureStdout();
  bridge = nullptr;
  const std::string counters = testing::internal::GetCapturedStdout();
  for (const char* line : {"number of revokes Read on Write: 1\n", "number of revokes Write on Read: 1\n",
                           "max size of Revoke Read on Write container: 1\n"}) {
    EXPECT_NE(counters.find(line), counters.npos) << line << counters;
  }
}

TEST_F(BusBridge, ReportsWhatItHasCountedAndRemembered) {
  const kt::TestFolder folder;
  build({{"counters-file-name", folder / "counters"}, {"dump-dmi-file-name", folder / "dump"}});
  auto& dump = dynamic_cast<kt::Signal&>(*bridge->lookupPort("dump_dmi"));
  dump.setValue(kt::Signal::State::Set);
  read(0);
  bus->setNonSecure(true);
  read(0x1000);
  read(0);
  dump.setValue(kt::Signal::State::Set);
  bridge = nullptr;
  std::string counters, dumped;
  for (const auto& entry : std::filesystem::directory_iterator(folder.path)) {
    std::string& text = entry.path().filename().string().starts_with("counters") ? counters : dumped;
    text = kt::contentsOf(entry.path());
  }
  EXPECT_NE(counters.find("Counters from TQBusBridge-bridge: \n"
                          "\tnumber of incoming (no Channel) Read transactions: 3\n"),
            std::string::npos)
      << counters;
  EXPECT_NE(counters.find("\tnumber of Read DMI cache hits: 1\n"), std::string::npos) << counters;
  EXPECT_EQ(dumped.find("Range start, Range end incl, Pointer, Latency, R/W, Attributes\n0x0,0x1fff,0x"), 0u)
      << dumped;
  EXPECT_NE(dumped.find(",0,w,0x800\n"), std::string::npos) << dumped;
}

}  // namespace
}  // namespace tq
