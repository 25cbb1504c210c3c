#include "bus/bus_slave.h"
#include "peripherals/device_bench.h"
#include "peripherals/protection/attribution_labeller.h"
#include "peripherals/protection/exclusive_squasher.h"
#include "peripherals/protection/security_modifier.h"
#include "peripherals/protection/warning_memory.h"

namespace {

using tq::TransactionAttributes;

/// The end of a bus that remembers the attributes of what arrives. It reads as the low bits of the address.
class Witness {
 public:
  Witness() : slave_(tq::BusSlave::type().instantiate("witness")) {
    device_.read.addBinding([this](tq::ReadTransaction transaction) {
      seen = *transaction.attributes;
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

TEST(TQBusExclusiveSquasher, hidesThatAnAccessWasExclusive) {
  Witness witness;
  DeviceBench squasher(TQBusExclusiveSquasher::type(), {}, "tqbus_s");
  squasher.port<tq::Bus>("tqbus_m").connectTo(witness.port());
  squasher.bus->setExclusive(true);
  squasher.bus->setPrivileged(true);
  squasher.read(0x100);
  EXPECT_FALSE(witness.seen.isExclusive());
  EXPECT_TRUE(witness.seen.isPrivileged());
}

TEST(SecurityModifier, givesTheMastersSecurityUnlessItsParametersSayOtherwise) {
  const struct {
    bool masterSecure, targetSecure;
    const char *nsToS, *sToNs;
    char leaves;  // 'S'ecure, 'n'on-secure, or 'x' when it is blocked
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
    modifier.read(0);  // a way that the signal must take back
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

TEST(LabellerIdauSecurity, labelsByRegionAndAsksOncePerRegion) {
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
  EXPECT_EQ(memory.labels, "nnSS") << "an access over a border is labelled piece by piece";
  EXPECT_EQ(words[2], 0x2020u);

  memory.labels.clear();
  regions[0].attributes = AttributedRegion::kValid;
  labeller.port<kt::Value_64>("idau_invalidate_region").setValue(0x000000000000201F);
  labeller.read(0x1000);
  EXPECT_EQ(memory.labels, "S");
}

TEST(WarningMemory, reportsAndAnswersOrRefuses) {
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

}  // namespace
