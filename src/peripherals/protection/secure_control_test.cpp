#include "peripherals/protection/secure_control.h"

#include "bus/bus_slave.h"
#include "peripherals/device_bench.h"
#include "peripherals/memory/ram_device.h"

namespace {

enum Bank { BoardSecure, BoardNonSecure, SubsystemSecure, SubsystemNonSecure };
constexpr const char* kBankPorts[] = {"tqbus_secure_kalu2", "tqbus_nonsecure_kalu2", "tqbus_secure_kestr",
                                      "tqbus_nonsecure_kestr"};

/// The block in front of a memory, with a master for the memory and one for each register bank.
struct SecureControlBench : DeviceBench {
  explicit SecureControlBench(kt::Params params)
      : DeviceBench(KALU2_SecureCtrl::type(), std::move(params), "mem_gating_filter_in"),
        memory(RAMDevice::type().instantiate("memory")),
        errors(port<kt::Port>("SecureErrorIRQ")) {
    port<kt::Port>("mem_gating_filter_out").connectTo(*memory->lookupPort("tqbus"));
    memory->init();
    for (const char* bank : kBankPorts) {
      masters.push_back(tq::BusMaster::type().instantiate(bank));
      masters.back()->lookupPort("tqbus_m")->connectTo(port<kt::Port>(bank));
      banks.push_back(
          std::make_unique<tq::TransactionGenerator>(static_cast<tq::BusMaster&>(*masters.back())));
      banks.back()->setPrivileged(true);
    }
  }
  uint32_t get(Bank bank, uint64_t offset) {
    uint32_t value = 0xBAD;
    EXPECT_TRUE(banks[bank]->read32(offset, value)) << std::hex << offset;
    return value;
  }
  void set(Bank bank, uint64_t offset, uint32_t value) { EXPECT_TRUE(banks[bank]->write32(offset, value)); }

  /// 'p'asses, reads 'z'ero or gives an 'e'rror, followed by '!' if the error interrupt was pulsed.
  std::string access(uint64_t address, const char* how) {
    bus->setNonSecure(how[0] == 'n');
    bus->setPrivileged(how[1] == 'p');
    errors.changes.clear();
    uint32_t value = 0;
    const char* result = !bus->read32(address, value) ? "e" : value ? "p" : "z";
    return result + std::string(errors.changes == "+-" ? "!" : errors.changes);
  }

  std::unique_ptr<kt::WroughtComponent> memory;
  SignalProbe errors;
  std::vector<std::unique_ptr<kt::WroughtComponent>> masters;
  std::vector<std::unique_ptr<tq::TransactionGenerator>> banks;
};

struct ValueProbe : kt::ValueState {
  explicit ValueProbe(kt::Port& output) {
    setValue.addBinding([this](uint32_t sent) { value = sent; });
    output.connectTo(*this);
  }
  uint32_t value = 0xBAD;
};

TEST(SecureControl, SubsystemOnlyRefusesUnusedAddresses) {
  SecureControlBench block({{"platform_type", "4"}});
  block.start();
  // The memory answers everywhere, with its fill pattern.
  const struct {
    uint64_t address;
    const char *how, *quiet, *strict;
  } cases[] = {{0x20000000, "np", "p", "p"},   {0x50012000, "nu", "p", "p"},   {0x01200000, "sp", "e", "e"},
               {0x01200000, "np", "z", "e"},   {0x50002000, "np", "z!", "e!"}, {0x50002000, "sp", "e", "e"},
               {0x100000000, "np", "z!", "e!"}};
  for (const bool strict : {false, true}) {
    block.set(SubsystemSecure, 0x10, strict);
    for (const auto& c : cases) {
      EXPECT_EQ(block.access(c.address, c.how), strict ? c.strict : c.quiet)
          << std::hex << c.address << c.how;
    }
  }
  EXPECT_EQ(block.get(BoardSecure, 0x008), 0u) << "none of these is an error of the board";
  EXPECT_EQ(block.access(0x32000000, "sp"), "e");
  dynamic_cast<KALU2_SecureCtrl&>(*block.device).setInternalMemory(32 << 20);
  EXPECT_EQ(block.access(0x32000000, "sp"), "p") << "larger memories extend further";
}

TEST(SecureControl, SetsUpTheProtectionControllers) {
  SecureControlBench block({{"platform_type", "4"}, {"QLTPPCEXP_DIS1", "0xF0"}});
  ValueProbe nonSecure(block.port<kt::Port>("qltnsppcexp[1]")),
      privileges(block.port<kt::Port>("qltpppcexp[1]"));
  ValueProbe first(block.port<kt::Port>("qrmnsppc0"));
  SignalProbe dma(block.port<kt::Port>("dma2_secure"));
  block.start();
  EXPECT_TRUE(dma.isActive);
  EXPECT_EQ(nonSecure.value, 0u);
  block.set(SubsystemSecure, 0x064, 0x1FF0F);
  EXPECT_EQ(block.get(SubsystemSecure, 0x064), 0xFF0Fu);
  EXPECT_EQ(nonSecure.value, 0xFF0Fu);
  block.set(SubsystemSecure, 0x064, 0x000F);
  block.set(SubsystemNonSecure, 0x0A4, 0x0303);
  EXPECT_EQ(privileges.value, 0x0003u);
  block.set(SubsystemSecure, 0x0A4, 0x030C);
  EXPECT_EQ(privileges.value, 0x0303u) << "each world decides for its own peripherals";
  block.set(SubsystemSecure, 0x064, 0);
  EXPECT_EQ(privileges.value, 0x030Cu);
  block.set(SubsystemSecure, 0x070, 0xFF);
  EXPECT_EQ(first.value, 7u);
  block.set(SubsystemSecure, 0x0D0, 1u << 18);
  EXPECT_FALSE(dma.isActive);

  EXPECT_TRUE(block.banks[SubsystemSecure]->write8(0x070, 0)) << "narrow writes succeed, but are ignored";
  EXPECT_EQ(block.get(SubsystemSecure, 0x070), 7u);
  block.banks[SubsystemSecure]->setPrivileged(false);
  EXPECT_FALSE(block.banks[SubsystemSecure]->write32(0x070, 0));
  EXPECT_EQ(block.get(SubsystemNonSecure, 0xFE0), 0x53u);
}

TEST(SecureControl, LatchesEnabledInterrupts) {
  SecureControlBench block({{"platform_type", "4"}});
  SignalProbe combined(block.port<kt::Port>("msc_out"));
  auto& input = block.port<kt::StateSignal>("msc_in[3]");
  block.start();
  combined.changes.clear();
  input.drive(true);
  EXPECT_EQ(block.get(SubsystemSecure, 0x30), 0u) << "not enabled";
  block.set(SubsystemSecure, 0x38, 1u << 19);
  input.drive(true);
  EXPECT_TRUE(combined.isActive);
  EXPECT_EQ(input.getValue(), kt::Signal::State::Set);
  EXPECT_EQ(block.get(SubsystemSecure, 0x30), 1u << 19);
  block.set(SubsystemSecure, 0x34, 1u << 19);
  EXPECT_FALSE(combined.isActive);

  block.port<kt::StateSignal>("mpc_in[31]").drive(true);
  EXPECT_EQ(block.get(SubsystemSecure, 0x1C), 1u << 31);
}

TEST(SecureControl, TellsTheAttributionUnitWhatIsCallable) {
  SecureControlBench block({{"platform_type", "4"}, {"NSC_CFG_1", "1"}});
  auto unit = tq::BusSlave::type().instantiate("idau");
  tq::Device device;
  std::vector<uint64_t> words;
  device.write.addBinding([&](tq::WriteTransaction transaction) {
    words.push_back(transaction.writtenData());
    return tq::Tx_Result::OK;
  });
  unit->lookupPort("device")->connectTo(device);
  unit->init();
  block.port<kt::Port>("idau").connectTo(*unit->lookupPort("tqbus_s"));
  block.start();
  EXPECT_EQ(words,
            (std::vector<uint64_t>{0x10000000, 0x1FFFFFFF, 0x101, 0, 0x30000000, 0x3FFFFFFF, 0x503, 0}))
      << "the parameters apply from the first reset on";
  words.clear();
  block.set(SubsystemSecure, 0x14, 0);
  EXPECT_EQ(words, (std::vector<uint64_t>{0x30000000, 0x3FFFFFFF, 0x103, 0}));
}

TEST(SecureControl, BoardSelectsPeripheralsAndSplitsItsMemories) {
  SecureControlBench block({});
  SignalProbe wait(block.port<kt::Port>("cpuwait_out[1]"));
  block.start();
  EXPECT_FALSE(block.banks[BoardSecure]->write8(0x001, 0x55));
  EXPECT_TRUE(wait.isActive);
  const uint64_t slot2 = 0x40022000, secureSlot2 = 0x50022000;
  EXPECT_EQ(block.access(slot2, "np"), "e!");
  EXPECT_EQ(block.get(BoardSecure, 0x008), 1u << 5);
  block.set(BoardSecure, 0x030, 1u << 2);
  EXPECT_EQ(block.access(slot2, "np"), "p");
  EXPECT_EQ(block.access(slot2, "nu"), "e!");
  block.set(BoardNonSecure, 0x040, 1u << 2);
  EXPECT_EQ(block.access(slot2, "nu"), "p");
  EXPECT_EQ(block.access(secureSlot2, "sp"), "p");
  EXPECT_EQ(block.access(secureSlot2, "np"), "e!");

  block.set(BoardSecure, 0x008, ~0u);
  EXPECT_EQ(block.access(0x00001000, "np"), "z!") << "no block of the code memory is non-secure";
  EXPECT_EQ(block.access(0x10001000, "sp"), "p");
  EXPECT_EQ(block.get(BoardSecure, 0x008), 1u);
  block.set(BoardSecure, 0x1000, 0x11);
  block.set(BoardSecure, 0x101C, 1u << 16);  // blocks of 256 bytes
  EXPECT_EQ(block.access(0x00001000, "np"), "p");
  EXPECT_EQ(block.access(0x10001000, "sp"), "e") << "refused, but not reported";
  EXPECT_EQ(block.access(0x10001100, "sp"), "p");
  EXPECT_EQ(block.get(BoardSecure, 0x1000), 0x15u);
  EXPECT_EQ(block.get(BoardSecure, 0x1010), 511u);
}

}  // namespace
