#include "bus/bus_slave.h"
#include "peripherals/device_bench.h"
#include "peripherals/memory/ram_device.h"
#include "peripherals/protection/attribution_labeller.h"
#include "peripherals/protection/exclusive_squasher.h"
#include "peripherals/protection/memory_protection_controller.h"
#include "peripherals/protection/security_modifier.h"
#include "peripherals/protection/warning_memory.h"

namespace {

using tq::TransactionAttributes;

/// A device that remembers the attributes of the accesses to it. Reads return the low bits of the address.
class Witness {
 public:
  Witness() : slave_(tq::BusSlave::type().instantiate("witness")) {
    device_.read.addBinding([this](tq::ReadTransaction transaction) {
      seen = transaction.attributes();
      labels += seen.userFlags & TransactionAttributes::kTargetSecure ? 'S' : 'n';
      ++accesses;
      return answer ? answer(transaction)
                    : transaction.setReturnData32(static_cast<uint32_t>(transaction.address));
    });
    slave_->lookupPort("device")->connectTo(device_);
    slave_->init();
    slave_->reset(0);
  }
  tq::Bus& port() { return static_cast<tq::Bus&>(*slave_->lookupPort("tqbus_s")); }

  TransactionAttributes seen;
  std::string labels;
  int accesses = 0;
  std::function<tq::Tx_Result(const tq::ReadTransaction&)> answer;

 private:
  std::unique_ptr<kt::WroughtComponent> slave_;
  tq::Device device_;
};

TEST(TQBusExclusiveSquasher, HidesThatAnAccessWasExclusive) {
  Witness witness;
  DeviceBench squasher(TQBusExclusiveSquasher::type(), {}, "tqbus_s");
  squasher.port<tq::Bus>("tqbus_m").connectTo(witness.port());
  squasher.bus->setExclusive(true);
  squasher.bus->setPrivileged(true);
  squasher.read(0x100);
  EXPECT_FALSE(witness.seen.isExclusive());
  EXPECT_TRUE(witness.seen.isPrivileged());
}

TEST(SecurityModifier, GivesTheMastersSecurityUnlessItsParametersSayOtherwise) {
  const struct {
    bool masterSecure, targetSecure;
    const char *nsToS, *sToNs;
    char leaves;  // 'S'ecure, 'n'on-secure, or 'x' if it is blocked
  } cases[] = {
      {false, false, "1", "1", 'n'}, {false, true, "1", "1", 'n'}, {false, true, "2", "1", 'S'},
      {false, true, "0", "1", 'x'},  {true, true, "0", "0", 'S'},  {true, false, "1", "3", 'S'},
      {true, false, "1", "2", 'n'},  {true, false, "1", "0", 'x'},
  };
  for (const auto& c : cases) {
    Witness witness;
    DeviceBench modifier(SecurityModifier::type(),
                         {{"behaviour_ns_to_s", c.nsToS}, {"behaviour_s_to_ns", c.sToNs}}, "tqbus_s");
    modifier.port<tq::Bus>("tqbus_m").connectTo(witness.port());
    SignalProbe irq(modifier.port<kt::Signal>("irq"));
    modifier.read(0);  // makes the bus remember a route, which the signal must invalidate
    modifier.port<kt::Signal>("convertToSecure").drive(c.masterSecure);
    TransactionAttributes attributes = modifier.bus->attributes();
    attributes.userFlags = c.targetSecure ? TransactionAttributes::kTargetSecure : 0;
    modifier.bus->setAttributes(attributes);

    uint32_t value;
    const bool passed = modifier.bus->read32(0, value);
    EXPECT_EQ(passed ? (witness.seen.isNonSecure() ? 'n' : 'S') : 'x', c.leaves)
        << c.masterSecure << c.targetSecure << c.nsToS << c.sToNs;
    EXPECT_EQ(irq.isActive, !passed);
  }
}

TEST(LabellerIdauSecurity, LabelsByRegionAndAsksOncePerRegion) {
  Witness memory, idau;
  AttributedRegion regions[] = {{0, 0x201F, 0}, {0x2020, 0xFFFFFFFF, AttributedRegion::kValid | 1}};
  idau.answer = [&](const tq::ReadTransaction& query) {
    const AttributedRegion& region = regions[query.address >= 0x2020];
    return query.setReturnData64(reinterpret_cast<const uint64_t*>(&region)[query.address / 8 % 4]);
  };
  DeviceBench labeller(LabellerIdauSecurity::type(), {}, "tqbus_s");
  labeller.port<tq::Bus>("tqbus_m").connectTo(memory.port());
  labeller.port<tq::Bus>("idau").connectTo(idau.port());
  labeller.start();

  labeller.read(0x1000);
  labeller.read(0x0000);
  EXPECT_EQ(idau.accesses, 4) << "one region of four words";
  labeller.read(0x3000);
  EXPECT_EQ(memory.labels, "nnS");

  memory.labels.clear();
  uint32_t words[4];
  EXPECT_TRUE(labeller.bus->readBurst(0x2018, words, 2, 4));
  EXPECT_EQ(memory.labels, "nnSS") << "an access across a border is split, and each part labelled";
  EXPECT_EQ(words[2], 0x2020u);

  memory.labels.clear();
  regions[0].attributes = AttributedRegion::kValid;
  labeller.port<kt::Value_64>("idau_invalidate_region").setValue(0x000000000000201F);
  labeller.read(0x1000);
  EXPECT_EQ(memory.labels, "S");
}

TEST(WarningMemory, ReportsAndAnswersOrRefuses) {
  for (const bool aborts : {false, true}) {
    DeviceBench hole(WarningMemory::type(), {{"abort_on_reads", aborts ? "1" : "0"},
                                             {"abort_on_writes", aborts ? "1" : "0"},
                                             {"read_data", "0x1122334455667788"}});
    hole.start();
    testing::internal::CaptureStdout();
    uint32_t value = 0;
    EXPECT_EQ(hole.bus->read32(0x14, value), !aborts);
    EXPECT_EQ(value, aborts ? 0 : 0x11223344u);
    EXPECT_EQ(hole.bus->write16(0x20, 0xBEEF), !aborts);
    EXPECT_EQ(hole.bus->read32(0x14, value, true), !aborts) << "debug accesses aren't reported";
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_NE(output.find(aborts ? "Invalid access: Read 4 bytes from 0x14. Aborting.\n"
                                 : "Invalid access: Read 4 bytes from 0x14.\n"),
              output.npos)
        << output;
    EXPECT_NE(output.find(aborts ? "Invalid access: Write 2 bytes 0xbeef to 0x20. Aborting.\n"
                                 : "Invalid access: Write 2 bytes 0xbeef to 0x20. Ignoring.\n"),
              output.npos)
        << output;
    EXPECT_EQ(std::ranges::count(output, '\n'), 2) << output;
  }
}

/// A memory behind a controller, a master for it, and another for the controller's registers.
struct Guarded {
  explicit Guarded(const kt::ComponentType& type, kt::Params params = {})
      : memory(type, params, "tqbus_s"),
        ram(RAMDevice::type().instantiate("ram")),
        irq(memory.port<kt::Signal>("mpc_irq")),
        master(tq::BusMaster::type().instantiate("config")) {
    memory.port<tq::Bus>("tqbus_m").connectTo(*ram->lookupPort("tqbus"));
    master->lookupPort("tqbus_m")->connectTo(memory.port<tq::Bus>("config_tqbus_s"));
    config = std::make_unique<tq::TransactionGenerator>(static_cast<tq::BusMaster&>(*master));
    config->setPrivileged(true);
    ram->init();
    memory.start();
  }
  uint32_t get(uint64_t offset) {
    uint32_t value = 0;
    EXPECT_TRUE(config->read32(offset, value));
    return value;
  }
  void set(uint64_t offset, uint32_t value) { EXPECT_TRUE(config->write32(offset, value)); }
  /// What a master of this security gets: the value, or 0xE44 for an error.
  uint32_t read(uint64_t address, bool nonSecure) {
    memory.bus->setNonSecure(nonSecure);
    uint32_t value = 0;
    return memory.bus->read32(address, value) ? value : 0xE44;
  }

  DeviceBench memory;
  std::unique_ptr<kt::WroughtComponent> ram;
  SignalProbe irq;
  std::unique_ptr<kt::WroughtComponent> master;
  std::unique_ptr<tq::TransactionGenerator> config;
};

enum : uint32_t {
  CTRL = 0x00,
  BLK_IDX = 0x18,
  BLK_LUT = 0x1C,
  INT_STAT = 0x20,
  INT_CLEAR = 0x24,
  INT_EN = 0x28
};
enum : uint32_t { INT_INFO1 = 0x2C, INT_INFO2 = 0x30 };

TEST(MemoryProtectionController, SeparatesSecureAndNonSecureBlocks) {
  Guarded guarded(KESTR_MemoryProtectionController::type(), {{"BLK_MAX", "15"}});  // blocks of 256 bytes
  for (uint32_t block = 0; block < 32; ++block) guarded.memory.write(block * 256, 100 + block);
  EXPECT_EQ(guarded.read(0x100, false), 101u);
  EXPECT_EQ(guarded.read(0x100, true), 0u) << "all blocks start secure, and refused reads give zero";

  guarded.set(BLK_LUT, 0x00000002);
  EXPECT_EQ(guarded.get(BLK_IDX), 1u) << "the index moves on";
  EXPECT_EQ(guarded.read(0x100, true), 101u);
  EXPECT_EQ(guarded.read(0x100, false), 0u);
  EXPECT_EQ(guarded.read(0x200, false), 102u) << "the neighbour in the same page stays secure";
  guarded.memory.bus->setNonSecure(false);
  uint32_t words[2];
  EXPECT_TRUE(guarded.memory.bus->readBurst(0x1FC, words, 2, 2));
  EXPECT_EQ(words[1], 102u) << "an access across the border reads what it is allowed to";

  guarded.set(INT_EN, 1);
  guarded.set(CTRL, 0x10);
  EXPECT_EQ(guarded.read(0x104, false), 0xE44u);
  EXPECT_EQ(guarded.read(0x204, true), 0xE44u) << "refused again, but not captured";
  EXPECT_EQ(guarded.irq.changes, "+");
  EXPECT_EQ(guarded.get(INT_INFO1), 0x104u);
  EXPECT_EQ(guarded.get(INT_INFO2), 0x2FFFFu);
  guarded.set(INT_CLEAR, 1);
  EXPECT_EQ(guarded.irq.changes, "+-");

  guarded.set(CTRL, 0x80000000);
  guarded.set(CTRL, 0);
  guarded.set(BLK_LUT, 0);
  EXPECT_EQ(guarded.get(CTRL), 0x80000000u) << "locked until the next reset";
  EXPECT_EQ(guarded.read(0x100, true), 101u);
  guarded.config->setNonSecure(true);
  EXPECT_FALSE(guarded.config->write32(INT_EN, 0));
  guarded.config->setPrivileged(false);
  uint32_t value;
  EXPECT_FALSE(guarded.config->read32(CTRL, value));
}

TEST(MemoryProtectionController, ChecksEachAccessToAPageThatItsRegionEndsIn) {
  Guarded guarded(KESTR_MemoryProtectionController::type(), {{"BLK_CFG", "1"}, {"BLK_MAX", "8"}});  // 18 KiB
  guarded.set(BLK_IDX, 3);
  guarded.set(BLK_LUT, 0xFFFFFFFF);
  EXPECT_NE(guarded.read(0x6800, false), 0u);
  EXPECT_EQ(guarded.read(0x6000, false), 0u) << "this half of the page is non-secure";
}

TEST(MemoryProtectionController, RefusesTrafficThatCannotWaitForTheGate) {
  for (const char* response : {"0", "1"}) {
    Guarded guarded(KESTR_MemoryProtectionController::type(), {{"GATE_RESP", response}});
    guarded.memory.write(0, 7);
    guarded.set(CTRL, 0x40);
    EXPECT_EQ(guarded.get(CTRL), 0xC0u);
    EXPECT_EQ(guarded.read(0, false), 0xE44u) << "only threads of simulated time can wait";
    guarded.set(CTRL, 0);
    EXPECT_EQ(guarded.read(0, false), 7u);
  }
}

TEST(MemoryProtectionController, SecondGenerationCapturesByDirection) {
  Guarded guarded(KESTR3_MemoryProtectionController::type(), {{"IRQ_ENABLE_WR", "0"}});
  guarded.memory.port<kt::Value>("cfg_sec_resp").setValue(1);
  EXPECT_EQ(guarded.get(CTRL), 0x800100u);
  EXPECT_EQ(guarded.get(INT_INFO2), 0x10000u);
  guarded.set(INT_EN, 1);
  guarded.memory.bus->setMasterId(0x1234FFFF);
  guarded.memory.bus->setNonSecure(true);
  EXPECT_FALSE(guarded.memory.bus->write32(0x10, 1));
  EXPECT_EQ(guarded.irq.changes, "") << "refused writes don't count here";
  EXPECT_EQ(guarded.read(0x20, true), 0xE44u);
  EXPECT_EQ(guarded.get(INT_INFO1), 0x20u);
  EXPECT_EQ(guarded.get(INT_INFO2), 0x80001234u);
  EXPECT_EQ(guarded.read(0x30, true), 0xE44u);
  EXPECT_EQ(guarded.get(INT_INFO2), 0x81001234u) << "and says that it missed one";
  guarded.memory.device->reset(0);
  EXPECT_EQ(guarded.get(INT_INFO2), 0x10000u);
  EXPECT_EQ(guarded.get(INT_STAT), 1u) << "the interrupt survives a reset";

  guarded.set(CTRL, 0x10040);
  guarded.set(CTRL, 0x10040);
  EXPECT_EQ(guarded.get(CTRL), 0xC0u) << "the gate's response can't change while the gate is requested";
}

}  // namespace
