#include "bus/interconnect/bus_logger.h"

#include <gtest/gtest.h>

#include <sstream>

#include "bus/bus_slave.h"
#include "bus/masters/transaction_generator.h"
#include "bus/test_event_log.h"
#include "bus/text.h"

namespace tq {
namespace {

using test::EventLog;
using Events = std::vector<std::string>;

/// A master, a logger and a memory.
struct BusLoggerTest : testing::Test {
  void build(kt::Params params = {}) {
    logger = TQBusLogger::type().instantiate("logger", nullptr, std::move(params));
    master->lookupPort("tqbus_m")->connectTo(*logger->lookupPort("tqbus_s"));
    logger->lookupPort("tqbus_m")->connectTo(*memory->lookupPort("tqbus_s"));
    masterControl.connectTo(*master->lookupPort("control"));
    memoryControl.connectTo(*memory->lookupPort("control"));
    memoryControl.setAccess(0, 0x1000, accessType::ReadWrite, accessMode::Memory);
    memoryControl.setAccess(0x1000, 0x2000, accessType::ReadWrite, accessMode::Abort);
    bus.reset(masterControl.createTransactionGenerator());
    bus->setMasterId(9);
  }
  bool readsHostMemory() {
    uint32_t value;
    return bus->read32(0x10, value) && bus->lastAccessCacheable();
  }

  std::unique_ptr<kt::WroughtComponent> master = BusMaster::type().instantiate("master"),
                                        memory = BusSlave::type().instantiate("memory"), logger;
  TransactionMasterControl masterControl;
  BusSlaveControl memoryControl;
  std::unique_ptr<TransactionGenerator> bus;
};

TEST_F(BusLoggerTest, ReportsEachAccessWhileSomebodyListens) {
  build();
  EXPECT_TRUE(readsHostMemory());
  uint64_t words[4] = {1, 2};
  {
    EventLog log(*logger, "READ_ACCESS");
    EXPECT_FALSE(readsHostMemory());
    log.take();
    EXPECT_TRUE(bus->writeBurst(0x20, words, 3, 4));
    EXPECT_TRUE(bus->readBurst(0x20, words, 3, 4));
    EXPECT_EQ(
        log.take(),
        Events{
            "PADDR=20 ACCESS_SIZE=3 NUMBER_OF_BEATS=4 MASTER_ID=9 ATTR=0 KWO=12 RESPONSE=0 "
            "USER_FLAGS=0 EXTENDED_ID=0 LATENCY=0 DATA=[0100000000000000020000000000000000000000000000000000000000000000]"});
    uint8_t byte;
    EXPECT_FALSE(bus->read8(0x1000, byte));
    const Events refused = log.take();
    ASSERT_EQ(refused.size(), 1u);
    EXPECT_NE(refused[0].find("RESPONSE=2"), std::string::npos);
    EXPECT_TRUE(bus->read8(0, byte, true));
    EXPECT_TRUE(log.take().empty()) << "of debug accesses only when it is told to";
  }
  EXPECT_TRUE(readsHostMemory());

  EventLog log(*logger, "WRITE_ACCESS_START");
  bus->write8(0x30, 0x5A);
  EXPECT_EQ(log.take(), Events{"PADDR=30 ACCESS_SIZE=0 NUMBER_OF_BEATS=1 MASTER_ID=9 ATTR=0 KWO=12 "
                               "USER_FLAGS=0 EXTENDED_ID=0 DATA=[5a]"});
}

TEST_F(BusLoggerTest, ReportsDebugAccessesAndSnoopsOnRequest) {
  build({{"trace_debug", "1"}, {"trace_snoops", "1"}});
  uint32_t value;
  {
    EventLog reads(*logger, "READ_ACCESS_START");
    EXPECT_TRUE(bus->read32(0, value, true));
    const Events events = reads.take();
    ASSERT_EQ(events.size(), 1u);
    EXPECT_NE(events[0].find("KWO=16 "), std::string::npos) << events[0];
    EXPECT_TRUE(events[0].ends_with("DATA=[00]"));
  }
  uint8_t line[2] = {7, 8};
  dynamic_cast<Bus&>(*master->lookupPort("tqbus_m"))
      .kwoSnoopRequest.addBinding([&](KWO::SnoopRequest* request) {
        request->response = KWO::SnoopRequest::kDataTransfer | KWO::SnoopRequest::kWasUnique;
        request->data = line;
      });
  EventLog requests(*logger, "SNOOP_REQUEST"), responses(*logger, "SNOOP_RESPONSE");
  KWO::SnoopRequest snoop{.operation = Operation::ReadClean,
                          .start = KWO::SnoopRequest::kNonSecure | 0x40,
                          .end = KWO::SnoopRequest::kNonSecure | 0x41,
                          .shareability = 1};
  dynamic_cast<Bus&>(*memory->lookupPort("tqbus_s")).kwoSnoopRequest(&snoop);
  const std::string common = "PADDR=40 SIZE=2 NS=1 DOMAIN=1 KWO_OPERATION=2 FOR_KWO_OPERATION=12";
  EXPECT_EQ(requests.take(), Events{common});
  EXPECT_EQ(responses.take(), Events{common + " CRRESP_DATA_TRANSFER=1 CRRESP_ERROR=0 CRRESP_PASS_DIRTY=0 "
                                              "CRRESP_SHARED=0 CRRESP_WAS_UNIQUE=1 DATA=[0708]"});
}

TEST(BusText, ShowsWhatTravelsOnTheBus) {
  const TransactionAttributes attributes{.attributes = TransactionAttributes::kNonSecure |
                                                       TransactionAttributes::kExclusive |
                                                       TransactionAttributes::kTranslated | 0x3C,
                                         .masterId = 4,
                                         .userFlags = 0x1F};
  const DataTransferRecord record{.beats = 2, .widthCode = 2, .attributes = &attributes};
  EXPECT_EQ(describeAccess(0xABC, record),
            "id:4-ns-0000000000000abc-4Bx2-iNp-excl-icc-oc3-u1f-ATSTranslatedAccess");

  std::ostringstream out;
  out << Tx_Result::DECERR << " " << static_cast<Tx_Result>(4) << " " << Operation::Evict << " "
      << static_cast<Operation>(24) << " " << KWO::SnoopRequest() << " "
      << KWO::SnoopRequest{.operation = Operation::ReadOnce, .start = 0x10, .end = 0x1F, .response = 5};
  EXPECT_EQ(out.str(),
            "DECODEABORT Unknown Evict <Error> <NoOperation> "
            "[  s-0000000000000010,  s-000000000000001fPassDirty-Unique-DataTransfer");

  constexpr auto None = Tx_Result::None, OK = Tx_Result::OK, SLVERR = Tx_Result::SLVERR,
                 EXABORT = Tx_Result::EXABORT, DECERR = Tx_Result::DECERR;
  const Tx_Result cases[][3] = {{EXABORT, OK, EXABORT}, {EXABORT, SLVERR, SLVERR}, {None, OK, OK},
                                {OK, DECERR, DECERR},   {SLVERR, DECERR, SLVERR},  {DECERR, OK, DECERR}};
  for (const auto& [first, second, merged] : cases) EXPECT_EQ(merge(first, second), merged);
}

}  // namespace
}  // namespace tq
