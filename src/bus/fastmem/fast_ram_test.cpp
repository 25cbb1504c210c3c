#include <gtest/gtest.h>

#include <cstdlib>
#include <sstream>

#include "bus/far_atomic.h"
#include "bus/fastmem/fast_port.h"
#include "bus/fastmem/fast_ram_config.h"
#include "bus/masters/route_table.h"
#include "bus/single_access.h"
#include "bus/test_board.h"

namespace FastRAM {
namespace {

TEST(FastRAMConfig, ReadsTheEnvironment) {
  const struct {
    const char* value;
    const char* path;
  } cases[] = {
      {"", ""}, {"off", ""}, {"0", ""}, {"ON", "FastRAM.cfg"}, {"1", "FastRAM.cfg"}, {"my.cfg", "my.cfg"}};
  for (const auto& [value, path] : cases) {
    setenv("QUARNEL_FASTRAM", value, 1);
    EXPECT_EQ(FastRAMConfig::fromEnvironment().path, path) << value;
    EXPECT_EQ(FastRAMConfig::fromEnvironment().enabled, *path != 0) << value;
  }
  unsetenv("QUARNEL_FASTRAM");
  EXPECT_FALSE(FastRAMConfig::fromEnvironment().enabled);
}

/// What the store prints when it reads these lines.
struct Answers {
  explicit Answers(const std::string& lines) {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    std::istringstream file(lines);
    succeeded = store.readConfiguration(file);
    errors = testing::internal::GetCapturedStderr();
    output = testing::internal::GetCapturedStdout();
  }
  BusMaster store;
  bool succeeded;
  std::string output, errors;
};

TEST(FastRAMFile, SaysWhatIsWrongWithALine) {
  const struct {
    const char* lines;
    const char* error;  // empty: the lines are valid
  } cases[] = {
      {"+0 4000000\nM ALL\n", ""},
      {"# comment\n+ 0x38000000 4000000\n-38000000 4000000\nA\nD\nS", ""},
      {"+1 4000000", "ERROR in Storage - range base must be aligned to slab size"},
      {"+0 4000001", "ERROR in Storage - range size must be aligned to slab size"},
      {"+0 0", "ERROR in Storage - range cannot be empty"},
      {"+10000000000 4000000", "ERROR in Storage - range base outside of address space size"},
      {"+fffc000000 8000000", "ERROR in Storage - range size outside of address space size"},
      {"+4000000 fffffffffc000000", "ERROR in Storage - range size outside of address space size"},
      {"+0", "ERROR - Line 1, Expected a base and a size in hexadecimal"},
      {"=0 4000000 4000000", ""},
      {"=0 0 4000000", "ERROR in Storage - aliased ranges cannot be empty, equal or overlapping"},
      {"=0 4000000 8000000", "ERROR in Storage - aliased ranges cannot be empty, equal or overlapping"},
      {"=0 fffc000000 8000000", "ERROR in Storage - aliased range overflows address space size"},
      {"M ", "ERROR - Line 1, Expected a part of a master's name, or ALL"},
      {"S\n\n", "ERROR - Line 2, Unrecognised code ''\n"},
      {"t", "ERROR - Line 1, Unrecognised code 't'"}};
  for (const auto& [lines, error] : cases) {
    const Answers answers(lines);
    EXPECT_EQ(answers.succeeded, *error == 0) << lines;
    EXPECT_NE(answers.errors.find(error), std::string::npos) << lines << "\n" << answers.errors;
    EXPECT_EQ(answers.output, "") << lines;
  }
  std::string many;
  for (int i = 0; i < 17; ++i) many += "M id\n";
  EXPECT_EQ(Answers(many).errors, "FastRAM: ERROR - too many master ids\n");
}

TEST(FastRAMFile, TracesWhatHappensOnRequest) {
  const Answers answers("T\n+0 4000000\n+0 4000000\n=4000000 8000000 4000000\nM cpu\nQ\nT\nQ\n");
  const std::string& text = answers.output;
  EXPECT_TRUE(text.starts_with("FastRAM: CONSTRUCTED\n"));
  EXPECT_EQ(text.find("CONSTRUCTED", 20), text.npos) << "once";
  for (const char* line : {"  GlobalMonitor.number_of_monitors                             = 16\n",
                           "Add range 0x00_00000000...00_03ffffff\n",
                           "Alias range 0x00_04000000...00_07ffffff <=> 0x00_08000000...00_0bffffff\n",
                           "Enable masters with an id containing 'cpu'\n", "Trace disabled\n"}) {
    EXPECT_NE(text.find(line), text.npos) << line;
  }
  EXPECT_TRUE(answers.store.selects("top.cpu0.tqbus_m"));
  EXPECT_FALSE(answers.store.selects("top.dma.tqbus_m"));
}

/// A slave with nothing but memory, reached both over the bus and through fast memory.
struct FastRAMTest : testing::Test {
  static constexpr uint64_t kMemory = 0x20000000;

  FastRAMTest() {
    getConfig().enabled = true;
    ram = tq::BusSlave::type().instantiate("ram");
    control.connectTo(*ram->lookupPort("control"));
    control.setFillPattern(0xDFDFDFCF, 0xCFDFDFDF);
    control.setAccess(0, ~uint64_t{0}, tq::accessType::ReadWrite, tq::accessMode::Memory);
    bus.connectTo(*ram->lookupPort("tqbus_s"));
  }
  ~FastRAMTest() override { getConfig().enabled = false; }

  void use(const std::string& lines) {
    std::istringstream file(lines);
    ASSERT_TRUE(store.readConfiguration(file));
  }
  template <class Access>
  tq::Tx_Result access(tq::RouteTable<Access>& routes, uint64_t address, uint32_t& value) {
    tq::DataTransferRecord record{.data = reinterpret_cast<uint8_t*>(&value), .widthCode = 2};
    return routes.access(address, record);
  }
  uint32_t read(uint64_t address) {
    uint32_t value = 0xBAD;
    EXPECT_EQ(access(fastReads, address, value), tq::Tx_Result::OK);
    return value;
  }
  void write(uint64_t address, uint32_t value) {
    EXPECT_EQ(access(fastWrites, address, value), tq::Tx_Result::OK);
  }
  /// Reads over the bus, as masters without fast memory do.
  uint32_t onBus(uint64_t address) {
    uint32_t value;
    tq::RouteTable<tq::AccessRead> routes(bus, {});
    EXPECT_EQ(access(routes, address, value), tq::Tx_Result::OK);
    return value;
  }

  std::unique_ptr<kt::WroughtComponent> ram;
  tq::BusSlaveControl control;
  tq::Bus bus;
  BusMaster store;
  FastPort port{store, bus};
  tq::RouteTable<tq::AccessRead> fastReads{port, {}};
  tq::RouteTable<tq::AccessWrite> fastWrites{port, {}};
};

TEST_F(FastRAMTest, SharesThePlatformsMemory) {
  use("+20000000 4000000");
  write(kMemory + 8, 5);
  EXPECT_EQ(onBus(kMemory + 8), 5u);
  EXPECT_EQ(read(kMemory + 0x3000000), 0xDFDFDFCFu);
  EXPECT_EQ(read(kMemory + 8), 5u);
  EXPECT_NE(fastReads.direct(kMemory + 8, 4), nullptr);
  const uint8_t* const first = fastReads.direct(kMemory, 4);
  read(kMemory + 0x1000);
  EXPECT_EQ(fastReads.direct(kMemory + 0x1000, 4), first + 0x1000) << "one piece";
  EXPECT_EQ(read(0x10000000), 0xDFDFDFCFu) << "other addresses take the bus";

  const uint32_t list = control.getRegionIterHandle();
  tq::TQBusSlaveRegionInfo region;
  EXPECT_TRUE(control.getNextRegionInfo(list, &region));
  EXPECT_TRUE(control.getNextRegionInfo(list, &region));
  EXPECT_EQ(region.end - region.first, BusMaster::kSlabSize) << "checkpoints keep the whole slab";

  write(kMemory + 0x2000, 6);
  control.provideReadWriteStorage(0, ~uint64_t{0}, nullptr);
  EXPECT_EQ(read(kMemory + 0x2000), 0xDFDFDFCFu) << "restoring starts with fresh memory";
}

TEST_F(FastRAMTest, TakesThePlatformsMemoryFromThoseWhoOnlyRead) {
  const auto askToRead = [this] {
    tq::AccessExtras extras{.asksForHostMemory = true, .readOnlyDirect = true};
    tq::DataTransferRecord question{.beats = 0, .directRequested = true, .extras = &extras};
    tq::accessOnce<tq::AccessRead>(bus, {}, kMemory + 0x5000, question);
    return question.directReadPtr;
  };
  EXPECT_NE(askToRead(), nullptr);
  std::vector<uint64_t> changes;
  bus.busMapChanged.addBinding([&](uint64_t base, uint64_t) { changes.push_back(base); });
  use("+20000000 4000000");
  write(kMemory + 8, 5);
  EXPECT_EQ(changes, std::vector<uint64_t>{kMemory + 0x5000});
  EXPECT_EQ(askToRead(), nullptr) << "the next write would go unnoticed";
}

TEST_F(FastRAMTest, TakesTheBusWhereThePlatformHasNoMemoryInOnePiece) {
  control.setAccess(kMemory + 0x5000, kMemory + 0x6000, tq::accessType::Write, tq::accessMode::Ignore);
  use("+20000000 4000000");
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3; ++i) write(kMemory + 0x5000 + 0x1000 * i, 5);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "FastRAM: ERROR in Storage - failed to gain DMI\n");
  EXPECT_EQ(read(kMemory + 0x5000), 0xDFDFDFCFu);
  EXPECT_EQ(read(kMemory + 0x6000), 5u);
}

TEST_F(FastRAMTest, HasMemoryOfItsOwnThatIsSeenAtTwoAddresses) {
  use("A\n=20000000 60000000 4000000");
  EXPECT_EQ(read(kMemory), 0u);
  write(kMemory, 5);
  EXPECT_EQ(read(0x60000000), 5u);
  EXPECT_EQ(onBus(kMemory), 0xDFDFDFCFu);

  auto add = far_atomic::Operation::of<uint32_t>(far_atomic::far_atomic_op_t::Add, 1);
  tq::UserPayloadBase payload(tq::UserPayloadBase::kFarAtomic, 0, &add);
  tq::AccessExtras extras{.userPayload = &payload};
  uint32_t unused;
  tq::DataTransferRecord record{
      .data = reinterpret_cast<uint8_t*>(&unused), .widthCode = 2, .extras = &extras};
  fastReads.access(kMemory + 4, record);
  EXPECT_EQ(read(kMemory + 4), 1u);

  const tq::TransactionAttributes exclusive{.attributes = tq::TransactionAttributes::kExclusive};
  tq::RouteTable<tq::AccessRead> loads(port, exclusive);
  tq::RouteTable<tq::AccessWrite> stores(port, exclusive);
  uint32_t value = 7;
  EXPECT_EQ(access(stores, kMemory, value), tq::Tx_Result::EXABORT);
  access(loads, kMemory, value);
  write(kMemory, 6);
  EXPECT_EQ(access(stores, kMemory, value), tq::Tx_Result::EXABORT) << "another master has written first";
  access(loads, kMemory, value);
  EXPECT_EQ(access(stores, kMemory, value = 8), tq::Tx_Result::OK);
  EXPECT_EQ(read(kMemory), 8u);
}

}  // namespace
}  // namespace FastRAM
