#include "bus/dvm/message.h"

#include <gtest/gtest.h>

#include <sstream>

namespace DVM {
namespace {

template <class Kind, class Fill>
std::unique_ptr<Message> make(Fill fill) {
  auto message = std::make_unique<Kind>();
  fill(*message);
  return message;
}

TEST(MaintenanceMessage, IsPackedIntoAddressesAndBack) {
  const struct {
    std::unique_ptr<Message> message;
    uint64_t first, second;
    const char* text;
  } cases[] = {
      {make<TLBInvalidate>([](auto& m) {
         m.exception_level = exception_level_t::Monitor;
         m.security = security_t::Secure;
       }),
       0x0600, 0, "tlbinv-monitor-s-inner"},
      {make<BranchPredictorInvalidate>([](auto& m) {
         m.address_valid = true;
         m.address = 0x8000;
       }),
       0x1001, 0x8000, "bpinv-va:0x0000000000008000"},
      {make<PhysicalInstructionCacheInvalidate>([](auto& m) { m.security = security_t::Both; }), 0x2000, 0,
       "ERROR-phyicinv-s+ns"},
      {make<VirtualInstructionCacheInvalidate>([](auto& m) {
         m.exception_level = exception_level_t::Reserved;
         m.security = security_t::NonSecure;
         m.vmid_valid = true;
         m.vmid = 7;
       }),
       0x0700'3740, 0, "ERROR-virticinv-reserved-ns-vmid:7"},
      {make<Sync>([](auto&) {}), 0xC000, 0, "sync"},
      {make<Hint>([](auto&) {}), 0x6000, 0, "hint"},
  };
  for (const auto& c : cases) {
    uint64_t second;
    const uint64_t first = c.message->encode(second);
    const auto decoded = decodeMessage(first, second);
    ASSERT_TRUE(decoded);
    EXPECT_EQ(decoded->toText(), c.text);
    EXPECT_EQ(first, c.first) << c.text;
    EXPECT_EQ(second, c.second) << c.text;
    EXPECT_EQ(c.message->toText(), c.text);
  }
  EXPECT_EQ(decodeMessage(0x5000, 0), nullptr);
  EXPECT_EQ(decodeMessage(0x7000, 0), nullptr);
  EXPECT_EQ(decodeMessage(0x4FFF, 7)->type, message_type_t::Sync);
}

TEST(MaintenanceMessage, KeepsTheAddressOfATranslation) {
  for (int bit = 0; bit < 64; ++bit) {
    TLBInvalidate sent, received;
    sent.address_valid = true;
    sent.address = uint64_t{1} << bit;
    uint64_t second;
    const uint64_t first = sent.encode(second);
    received.decode(first, second);
    EXPECT_EQ(received.address, bit < 4 || bit > 56 ? 0 : sent.address) << bit;
  }
  TLBInvalidate sent;
  sent.asid_valid = true;
  sent.asid = 0x1234;
  uint64_t second;
  EXPECT_EQ(sent.encode(second), 0x12'0034'0020u);
}

TEST(MaintenanceMessage, SaysWhatItIs) {
  TLBInvalidate guest;
  guest.exception_level = exception_level_t::Guest;
  guest.security = security_t::NonSecure;
  guest.vmid_valid = guest.asid_valid = guest.address_valid = guest.leaf = true;
  guest.vmid = 5;
  guest.asid = 258;
  guest.address = 0x8000;
  EXPECT_EQ(guest.toText(), "tlbinv-guest-ns-vmid:5-asid:258-va:0x0000000000008000-leaf-inner");

  TLBInvalidate all = TLBInvalidate::ofAllPhysicalAddresses();
  EXPECT_EQ(all.toText(), "tlbinv-hyp+guest-s+ns-pa:0x0000000000000000-outer");
  EXPECT_EQ(all.getPAInvalidation().kind, 2u);
  all.pa_info = 0;
  EXPECT_EQ(all.toText(), "ERROR-tlbinv-hyp+guest-s+ns-outer");
  const auto range = TLBInvalidate::ofPhysicalAddresses(0x1000, 3, true).getPAInvalidation();
  EXPECT_TRUE(range.kind == 1 && range.size == 3 && range.leaf);

  TLBInvalidate hypervisor;
  hypervisor.exception_level = exception_level_t::Hypervisor;
  hypervisor.security = security_t::Secure;
  EXPECT_TRUE(hypervisor.isValid());
  hypervisor.vmid_valid = true;
  EXPECT_EQ(hypervisor.toText(), "ERROR-tlbinv-hyp-s-vmid:0-inner");

  PhysicalInstructionCacheInvalidate line;
  line.security = security_t::Secure;
  line.address_valid = line.virtual_index_valid = true;
  line.address = 0x1235;
  line.virtual_index = 0xABCD000;
  uint64_t second;
  EXPECT_EQ(line.encode(second), 0xABCD'2261u);
  EXPECT_EQ(second, 0x1230u);

  Sync sync;
  sync.shareability = shareability_t::Outer;
  std::ostringstream out;
  out << sync << " " << static_cast<shareability_t>(9) << " " << message_type_t::Simulator << " "
      << error_response_t::error;
  EXPECT_EQ(out.str(), "sync-outer <unknown> simulator error");
}

}  // namespace
}  // namespace DVM
