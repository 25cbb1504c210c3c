#include <gtest/gtest.h>

#include <random>

#include "bus/test_board.h"

namespace tq {
namespace {

using test::TestBoard;
constexpr uint64_t kMemory = TestBoard::kMemory, kDevice = TestBoard::kDevice;

struct BusTest : testing::Test {
  std::unique_ptr<TestBoard> board = TestBoard::create();
  std::unique_ptr<TransactionGenerator> bus = board->createGenerator();

  uint32_t read(uint64_t address) {
    uint32_t value = 0xBAD;
    EXPECT_TRUE(bus->read32(address, value)) << std::hex << address;
    return value;
  }
  Tx_Result resultOfRead(uint64_t address) {
    uint32_t value;
    return bus->read32(address, value) ? Tx_Result::OK : bus->lastResult();
  }
};

TEST_F(BusTest, ReachesMemoryAndDevice) {
  EXPECT_TRUE(bus->write32(kMemory + 0x1234, 0xCAFEF00D));
  EXPECT_EQ(read(kMemory + 0x1234), 0xCAFEF00D);
  EXPECT_EQ(read(kMemory + 0x1230), 0u);

  EXPECT_TRUE(bus->write32(kDevice, 77));
  EXPECT_EQ(board->device().value, 77u);
  EXPECT_EQ(read(kDevice + 0xFE0), 0x12345678u);
  uint8_t byte;
  EXPECT_TRUE(bus->read8(kDevice + 0xFE1, byte));
  EXPECT_EQ(byte, 0x56);
  EXPECT_FALSE(bus->write8(kDevice, 1)) << "the device takes whole words only";
  EXPECT_EQ(resultOfRead(0x10000000), Tx_Result::SLVERR) << "nothing is there";
}

TEST_F(BusTest, AsksAGateOncePerPageAndAttributesUntilItChangesItsMind) {
  auto& gate = board->gate();
  for (int i = 0; i < 3; ++i) read(kMemory + 8 * i);
  EXPECT_EQ(gate.questions, 1);
  bus->setNonSecure(true);
  read(kMemory);
  EXPECT_EQ(gate.questions, 2);
  bus->setNonSecure(false);
  read(kMemory);
  EXPECT_EQ(gate.questions, 2) << "the first route is still known";

  gate.decide = [](RemapRequest&) { return kBusError; };
  EXPECT_EQ(resultOfRead(kMemory), Tx_Result::OK);
  gate.forgetRoutes();
  EXPECT_EQ(resultOfRead(kMemory), Tx_Result::SLVERR);
  EXPECT_EQ(resultOfRead(kMemory), Tx_Result::SLVERR);
  EXPECT_EQ(gate.questions, 4) << "a refusal is never remembered";

  bus->write32(kDevice, 1);
  gate.decide = [](RemapRequest&) { return kReadAsZero; };
  EXPECT_EQ(read(kMemory), 0u);
}

/// An access can change its own route, or that of the next access, while it is being served.
TEST_F(BusTest, SeesAChangeThatAnAccessMakes) {
  auto& gate = board->gate();
  EXPECT_TRUE(bus->write32(kMemory, 5));
  board->device().action = [&] {
    gate.decide = [](RemapRequest&) { return kReadAsZero; };
    gate.forgetRoutes();
  };
  EXPECT_TRUE(bus->write32(kDevice + 4, 1));
  EXPECT_EQ(read(kMemory), 0u);

  // Everything changes while the gate decides: this access still gets the old answer, but the route isn't
  // remembered.
  gate.decide = [&](RemapRequest&) {
    gate.decide = [](RemapRequest&) { return kBusError; };
    gate.forgetRoutes();
    return kPass;
  };
  EXPECT_EQ(read(kMemory), 5u);
  EXPECT_EQ(resultOfRead(kMemory), Tx_Result::SLVERR);
}

/// Lets accesses to the first half of a page pass, and refuses the others.
struct HalfAPage final : RemapTransactionIntermediary {
  Tx_Result read(uint64_t address, DataTransferRecord& record, Downstream& downstream) override {
    ++accesses;
    return address % kPageSize < kPageSize / 2 ? downstream.pass(address, record) : Tx_Result::SLVERR;
  }
  Tx_Result write(uint64_t address, DataTransferRecord& record, Downstream& downstream) override {
    return read(address, record, downstream);
  }
  void routeEnded(Downstream&) override { ++endedRoutes; }
  int accesses = 0;
  int endedRoutes = 0;
};

TEST_F(BusTest, LetsAnIntermediarySeeEveryAccess) {
  HalfAPage half;
  board->gate().decide = [&half](RemapRequest& request) {
    request.intermediary = &half;
    return kPass;
  };
  EXPECT_TRUE(bus->write32(kMemory + 0x10, 42));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(read(kMemory + 0x10), 42u);
  EXPECT_EQ(resultOfRead(kMemory + 0x810), Tx_Result::SLVERR);
  EXPECT_EQ(half.accesses, 5);
  EXPECT_EQ(board->gate().questions, 2) << "one for writes, one for reads";
  DirectAccess direct;
  EXPECT_FALSE(bus->requestDirectAccess(true, kMemory, direct));
  EXPECT_EQ(half.endedRoutes, 0);
  board->gate().forgetRoutes();
  EXPECT_EQ(half.endedRoutes, 2);

  board->ram.setAccess(0, 0x1000, accessType::ReadWrite, accessMode::Abort);
  EXPECT_EQ(resultOfRead(kMemory + 0x10), Tx_Result::SLVERR);
}

TEST_F(BusTest, FindsAnotherWayWhenAnIntermediaryGoes) {
  {
    HalfAPage half;
    board->gate().decide = [&half](RemapRequest& request) {
      request.intermediary = &half;
      return kPass;
    };
    EXPECT_EQ(read(kMemory), 0u);
    board->gate().decide = [](RemapRequest&) { return kPass; };
  }
  EXPECT_EQ(read(kMemory + 0x810), 0u);
}

/// An intermediary's page may lead to several targets.
TEST_F(BusTest, FindsTheWayBehindAnIntermediaryForEachAccess) {
  HalfAPage half;
  board->gate().decide = [&half](RemapRequest& request) {
    request.intermediary = &half;
    return kPass;
  };
  board->ram.setAccess(0x100, 0x200, accessType::ReadWrite, accessMode::Ignore);
  uint32_t words[0x80] = {}, expected[0x80] = {};
  for (uint32_t i = 0; i < std::size(words); ++i) expected[i] = i < 0x40 ? i : 0;
  EXPECT_TRUE(bus->writeBurst(kMemory, expected, 2, std::size(words)));
  EXPECT_TRUE(bus->readBurst(kMemory, words, 2, std::size(words)));
  EXPECT_TRUE(std::ranges::equal(words, expected));
}

TEST_F(BusTest, ReportsAChangeThatAnotherOneCauses) {
  struct Observer final : BusMasterObserver {
    void invalidateRange(Range) override {
      if (onChange) std::exchange(onChange, nullptr)();
    }
    std::function<void()> onChange;
  } observer;
  bus->setBusMasterObserver(&observer);
  EXPECT_TRUE(bus->write32(kMemory, 5));
  observer.onChange = [&] {
    EXPECT_EQ(read(kMemory), 5u);
    board->ram.setAccess(0, 0x1000, accessType::Read, accessMode::Ignore);
  };
  board->ram.setAccess(0, 0x1000, accessType::Write, accessMode::Ignore);
  EXPECT_EQ(read(kMemory), 0u);
}

TEST_F(BusTest, ReportsChangesToOwnersOfHostPointers) {
  struct Observer final : BusMasterObserver {
    void invalidateRange(Range addresses) override { gone = addresses; }
    Range gone;
  } observer, another;
  bus->setBusMasterObserver(&observer);
  auto other = board->createGenerator();
  other->setBusMasterObserver(&another);
  DirectAccess direct;
  ASSERT_TRUE(bus->requestDirectAccess(false, kMemory + 0x3010, direct));
  EXPECT_EQ(direct.window, Range::page(kMemory + 0x3000));
  direct.host[0x10] = 9;
  EXPECT_EQ(read(kMemory + 0x3010), 9u);
  EXPECT_FALSE(bus->requestDirectAccess(true, kDevice, direct));

  board->ram.setAccess(0x3000, 0x4000, accessType::Write, accessMode::Ignore);
  EXPECT_EQ(observer.gone, Range::page(kMemory + 0x3000));
  EXPECT_EQ(another.gone, observer.gone);
  EXPECT_TRUE(bus->write32(kMemory + 0x3010, 1));
  EXPECT_EQ(read(kMemory + 0x3010), 9u);
}

TEST_F(BusTest, EndsAnAccessThatAResetOvertakes) {
  board->device().action = [this] { board->masterControl.reset(); };
  EXPECT_FALSE(bus->write32(kDevice + 4, 1));
  EXPECT_EQ(bus->lastResult(), Tx_Result::RESET_OCCURRED);
}

TEST_F(BusTest, ServesBurstsAndWideAccessesToADevice) {
  uint32_t words[4] = {1, 2, 3, 4};
  uint8_t results[4];
  EXPECT_TRUE(bus->writeBurst(kDevice, words, 2, 4, false, results));
  EXPECT_EQ(board->device().value, 1u);
  uint64_t wide;
  EXPECT_FALSE(bus->read64(kDevice, wide));
  EXPECT_FALSE(bus->readBurst(kDevice + 0xFFC, words, 2, 2, false, results))
      << "the second word has no target";
  EXPECT_EQ(results[0], 1);
  EXPECT_EQ(results[1], 2);
  EXPECT_FALSE(bus->readBurst(kDevice - 4, words, 2, 2, false, results));
  EXPECT_EQ(results[1], 0) << "the first failure has ended the burst";
  EXPECT_FALSE(bus->read32(1, words[0])) << "misaligned, and nothing is there";
  // Across the top of the address space.
  EXPECT_FALSE(bus->read64(~uint64_t{0} - 3, wide));
  EXPECT_FALSE(bus->readBurst(~uint64_t{0} - 7, words, 2, 4));
}

TEST(RegisterBank, RefusesRegistersAtWrongOffsets) {
  const std::pair<uint32_t, const char*> cases[] = {
      {0xFE0, "device: the registers \"ID\" and \"REVISION\" are both at 0xfe0"},
      {0x50114000,
       "device: the register \"REVISION\" is at 0x50114000, but its offset must count from the device's start"}};
  for (const auto& [offset, message] : cases) {
    kt::ComponentType type = test::TestDevice::type();
    type.unlistedRegisters = {{offset, "REVISION", kt::constant(1)}};
    try {
      type.instantiate("device");
      ADD_FAILURE();
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), message);
    }
  }
}

TEST(RegisterBank, HasNarrowRegistersSideBySide) {
  kt::ComponentType type = test::TestDevice::type();
  type.registers = {{0x10, "STATE", kt::constant(0x60)},
                    {0x11, "SCRATCH", &test::TestDevice::value},
                    {0x12, "COUNT", kt::constant(0x1234)},
                    {0x14, "WIDE", kt::constant(0x11223344)}};
  const auto device = type.instantiate("device");
  RegisterBank bank(*device);
  const auto read = [&](uint64_t address, uint8_t widthCode) {
    uint32_t value = 0;
    DataTransferRecord record{.data = reinterpret_cast<uint8_t*>(&value), .widthCode = widthCode};
    EXPECT_EQ(bank.read({address, &record}), Tx_Result::OK);
    return value;
  };
  uint8_t written = 0x5A;
  DataTransferRecord record{.data = &written, .widthCode = 0};
  EXPECT_EQ(bank.write({0x11, &record}), Tx_Result::OK);
  EXPECT_EQ(read(0x10, 0), 0x60u);
  EXPECT_EQ(read(0x11, 0), 0x5Au);
  EXPECT_EQ(read(0x12, 1), 0x1234u);
  EXPECT_EQ(read(0x13, 0), 0x12u);
  EXPECT_EQ(read(0x16, 1), 0x1122u);
}

TEST(RegisterBank, KeepsTheBitsThatAWriteDoesNotReach) {
  uint64_t wide = 0x1111111122222222;
  kt::ComponentType type = test::TestDevice::type();
  type.registers = {
      {0x10, "WIDE", [&wide](test::TestDevice&) -> uint64_t& { return wide; }, "", {.bits = 64}}};
  const auto device = type.instantiate("device");
  RegisterBank bank(*device);
  uint32_t written = 0x33333333;
  DataTransferRecord record{.data = reinterpret_cast<uint8_t*>(&written), .widthCode = 2};
  EXPECT_EQ(bank.write({0x10, &record}), Tx_Result::OK);
  EXPECT_EQ(wide, 0x1111111133333333u);
  written = 0x4444;
  record.widthCode = 1;
  EXPECT_EQ(bank.write({0x12, &record}), Tx_Result::OK);
  EXPECT_EQ(wide, 0x1111111144443333u);
}

TEST_F(BusTest, ServesTransactionsOfCallersWithoutAGenerator) {
  Bus port;
  port.connectTo(*board->lookupPort("outer.tqbus_s"));
  uint64_t value = 0x1122334455667788;
  DataTransferRecord record{.data = reinterpret_cast<uint8_t*>(&value), .widthCode = 3};
  EXPECT_EQ(port.write({kMemory + 0xFFE, &record}), Tx_Result::OK) << "across two pages";
  value = 0;
  EXPECT_EQ(port.debugRead({kMemory + 0xFFE, &record}), Tx_Result::OK);
  EXPECT_EQ(value, 0x1122334455667788u);
  EXPECT_EQ(read(kMemory + 0x1000), 0x33445566u);
  EXPECT_EQ(port.read({0x10000000, &record}), Tx_Result::SLVERR);
}

/// Changes the bus at random between accesses, and sometimes during one. The results must agree with a model
/// that has no pages, routes or pointers.
class RandomBus : public BusTest {
 protected:
  static constexpr uint64_t kSize = 0x4000;  // the part of the memory that is used
  static constexpr uint64_t kAlias = 0;
  enum class Outcome { Served, Zero, Error };

  void SetUp() override {
    board->device().action = [this] { changeSomething(); };
    board->gate().decide = [this](RemapRequest& request) { return gateAnswer(request.address); };
    board->ram.setFillPattern(0, 0);
    mode_[0].assign(kSize, accessMode::Memory);
    mode_[1].assign(kSize, accessMode::Memory);
  }

  uint64_t below(uint64_t limit) { return random_() % limit; }
  uint32_t gateAnswer(uint64_t offset) {
    return offset < kSize ? gate_[offset / kPageSize][nonSecure_] : kPass;
  }

  /// The offset in memory that an address leads to; `kSize` or more if it leads nowhere.
  uint64_t offsetOf(uint64_t address) {
    if (address >= kMemory) return address - kMemory;
    return start_ <= address && address <= last_ ? remap_ + (address - start_) % window_ : kSize;
  }

  Outcome outcome(uint64_t address, bool isWrite) {
    const uint64_t offset = offsetOf(address);
    if (offset >= kSize) return Outcome::Error;
    const uint32_t answer = gateAnswer(offset);
    if (answer != kPass) return answer == kReadAsZero ? Outcome::Zero : Outcome::Error;
    switch (mode_[isWrite][offset]) {
      case accessMode::Memory:
        return Outcome::Served;
      case accessMode::Ignore:
        return Outcome::Zero;
      default:
        return Outcome::Error;
    }
  }

  /// Maps a part of the memory a second time, through a window that may repeat and have any borders.
  void moveAlias() {
    auto& map = dynamic_cast<AddressMapControl&>(*board->lookupPort("outer.tqbus_m_range"));
    if (alias_) map.unmapRange(alias_);
    const uint64_t grain = below(2) ? kPageSize : 1;
    start_ = kAlias + below(kSize) / grain * grain;
    last_ = std::max<uint64_t>(start_ + (1 + below(kSize)) * grain % kSize, 1);  // 0 means an empty range
    remap_ = below(kSize - kPageSize) / grain * grain;
    window_ = below(2) ? kPageSize : 1 + below(kPageSize);
    alias_ = map.mapRange(start_, last_, kMemory + remap_, kMemory + remap_ + window_ - 1);
    alias_->connectTo(*board->lookupPort("inner.tqbus_s"));
  }

  void changeSomething() {
    if (below(4) == 0) return moveAlias();
    constexpr uint32_t answers[] = {kPass, kPass, kPass, kReadAsZero, kBusError};
    constexpr accessMode modes[] = {accessMode::Memory, accessMode::Memory, accessMode::Ignore,
                                    accessMode::Abort};
    if (below(2)) {
      gate_[below(kSize / kPageSize)][below(2)] = answers[below(std::size(answers))];
      board->gate().forgetRoutes();
      return;
    }
    const uint64_t grain = below(2) ? kPageSize : 1;  // whole pages, or borders anywhere
    const uint64_t first = below(kSize) / grain * grain;
    const uint64_t limit = std::min(kSize, (first + 1 + below(2 * kPageSize) + grain - 1) / grain * grain);
    const auto type = static_cast<accessType>(below(3));

    const accessMode mode = modes[below(std::size(modes))];
    board->ram.setAccess(first, limit, type, mode);
    for (uint64_t at = first; at < limit; ++at) {
      if (type != accessType::Write) mode_[0][at] = mode;
      if (type != accessType::Read) mode_[1][at] = mode;
    }
  }

  void accessSomething() {
    const bool isWrite = below(2);
    const int widthCode = below(5);
    const uint32_t beats = below(4) ? 1 : 1 + below(600);
    const uint64_t bytes = uint64_t{beats} << widthCode;
    uint64_t address = below(3) ? kMemory : kAlias;
    address += below(3) ? below(kSize) : below(kSize / kPageSize) * kPageSize + kPageSize - below(20);
    if (below(4)) address &= ~((uint64_t{1} << widthCode) - 1);
    std::vector<uint8_t> data(bytes), expected;
    for (uint8_t& byte : data) byte = random_();

    bool succeeds = true;
    for (uint64_t at = 0; at < bytes && succeeds; ++at) {
      const Outcome what = outcome(address + at, isWrite);
      if (what == Outcome::Error) {
        succeeds = false;
      } else if (!isWrite) {
        expected.push_back(what == Outcome::Served ? memory_[offsetOf(address + at)] : 0);
      } else if (what == Outcome::Served) {
        memory_[offsetOf(address + at)] = data[at];
      }
    }
    if (isWrite) {
      ASSERT_EQ(write(address, data, widthCode, beats), succeeds) << std::hex << address << " " << bytes;
    } else {
      ASSERT_EQ(read(address, data, widthCode, beats), succeeds) << std::hex << address << " " << bytes;
      data.resize(expected.size());
      ASSERT_EQ(data, expected) << std::hex << address;
    }
  }

  void readHostMemory() {
    const uint64_t address = (below(2) ? kMemory : kAlias) + below(kSize);
    DirectAccess direct;
    if (!bus->requestDirectAccess(true, address, direct)) return;
    ASSERT_TRUE(direct.window.contains(address)) << std::hex << address;
    ASSERT_EQ(direct.host[address - direct.window.first], memory_[offsetOf(address)]) << std::hex << address;
  }

  /// Reads single words with read32(), which tries a host pointer first.
  bool read(uint64_t address, std::vector<uint8_t>& data, int widthCode, uint32_t beats) {
    if (beats == 1 && widthCode == 2) return bus->read32(address, reinterpret_cast<uint32_t&>(data[0]));
    return bus->readBurst(address, data.data(), widthCode, beats);
  }
  bool write(uint64_t address, std::vector<uint8_t>& data, int widthCode, uint32_t beats) {
    if (beats == 1 && widthCode == 2) return bus->write32(address, reinterpret_cast<uint32_t&>(data[0]));
    return bus->writeBurst(address, data.data(), widthCode, beats);
  }

  std::mt19937 random_{GTEST_FLAG_GET(random_seed) + 1u};  // --gtest_random_seed gives other sequences
  bool nonSecure_ = false;
  kt::Port* alias_ = nullptr;
  uint64_t start_ = 1, last_ = 0, remap_ = 0, window_ = 1;
  uint32_t gate_[kSize / kPageSize][2] = {};
  std::vector<accessMode> mode_[2];  // for reads and writes, byte by byte
  std::vector<uint8_t> memory_ = std::vector<uint8_t>(kSize);
};

TEST_F(RandomBus, BehavesLikeTheModel) {
  // There is nothing beyond the used part of the memory.
  board->ram.setAccess(kSize, TestBoard::kMemorySize, accessType::ReadWrite, accessMode::Abort);
  for (int step = 0; step < 200'000 && !HasFatalFailure(); ++step) {
    SCOPED_TRACE(step);
    switch (below(20)) {
      case 0:
        changeSomething();
        break;
      case 1:
        ASSERT_TRUE(bus->write32(kDevice + 4, 0));  // changes something in the middle of the access
        break;
      case 2:
        nonSecure_ = !nonSecure_;
        bus->setNonSecure(nonSecure_);
        break;
      case 3:
        readHostMemory();
        break;
      default:
        accessSomething();
    }
  }
}

}  // namespace
}  // namespace tq
